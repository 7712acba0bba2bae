#include "Interfaces/Corvane/impl/itab/TraceItab.hpp"

#include <iterator>

#include "interfaces-common/TracePrinters.hpp"
#include "zemt/ostream.hpp"

namespace Corvane {
namespace {

using InterfacesCommon::tracepointer;
using zemtc::endl;
using zemtc::ios_base;

const char* nameOfTavecType(std::int8_t code) noexcept {
    // clang-format off
    static constexpr const char* NAMES[] = {
        "TYPC",       "TYPDATE",    "TYPP",    "TYPTIME",   "TYPX",        //  0
        "TYPTABH",    "TYPNUM",     "TYPFLOAT", "TYPINT",   "TYPINT2",     //  5
        "TYPINT1",    "TYPW",       "TYP1",    "TYP2",      "TYPSTRUC1",   // 10
        "TYPSTRUC2",  "TYPREF",     "TYPOBJ1", "TYPOBJ2",   "TYPCSTRING",  // 15
        "TYPXSTRING", "TYPFREF",    "TYPIREF", "TYPDECF16", "TYPDECF34",   // 20
        "TYPBREF",    "TYPBREFGEN", "TYPINT8", "TYPDAY",    "TYPSEC",      // 25
        "TYPUTCL",    "TYPUTCS",    "TYPUTCM", "TYPMIN",    "TYPMONTH",    // 30
        "TYPWEEK",    "TYPCDAY",    "TYPnull", "TYPE_COUNT",               // 35
    };
    // clang-format on
    return code >= 0 && code < std::ssize(NAMES) ? NAMES[code] : "UNKNOWN Tavec TYPE";
}

}  // namespace

zemtc::ostream& operator<<(zemtc::ostream& stream, const CORVANE_TAVEC_ITAB& itab) {
    stream << "CORVANE_TAVEC_ITAB:" << endl
           << "  major: " << itab.major << endl
           << "  minor: " << itab.minor << endl
           << "  itabDescriptor: " << tracepointer(itab.itabDescriptor) << endl
           << "  memoryDescriptor: ";
    if (itab.memoryDescriptor == nullptr) {
        return stream << "NULL";
    }
    const Corvane_ShmDescriptor& memory = *itab.memoryDescriptor;
    return stream << "(shmId: " << memory.shmId << ", shmPtr: " << tracepointer(memory.shmPtr)
                  << ", shmOffset: " << memory.shmOffset << ", shmSize: " << memory.shmSize
                  << ", shmInstanceId: " << memory.shmInstanceId << ")";
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const Corvane_ItabDescriptor& descriptor) {
    stream << "itabDescriptor: (lsize: " << descriptor.lsize << ", bsize: " << descriptor.bsize;
    stream.setf(ios_base::hex, ios_base::basefield);
    stream << ", initial_bref: 0x" << descriptor.initial_bref << ", initial_sref: 0x" << descriptor.initial_sref
           << ", initial_xsref: 0x" << descriptor.initial_xsref << ", flist: " << tracepointer(descriptor.flist);
    stream.setf(ios_base::dec, ios_base::basefield);
    return stream << ", fcnt=" << descriptor.fcnt << ")";
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const Corvane_FieldDescriptor& field) {
    const auto cell = [&stream](int width, auto value) {
        stream.width(width);
        stream << value << ' ';
    };
    cell(6, field.is_box != 0 ? "TRUE" : "FALSE");
    cell(17, nameOfTavecType(field.type));
    cell(5, field.decimals);
    cell(6, field.fsize);
    cell(6, field.offset);
    return stream << field.column_position;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const Corvane_ItabChunkMetadata& header) {
    stream.setf(ios_base::boolalpha);
    return stream << "Corvane_ItabChunkMetadata: (row_cnt: " << header.row_cnt
                  << ", box_complete: " << (header.box_complete != 0)
                  << ", string_complete: " << (header.string_complete != 0)
                  << ", table_seg_offset: " << header.table_seg_offset << ", table_seg_size: " << header.table_seg_size
                  << ", string_seg_offset: " << header.string_seg_offset
                  << ", string_seg_size: " << header.string_seg_size
                  << ", string_total_size: " << header.string_total_size
                  << ", box_seg_offset: " << header.box_seg_offset << ", box_seg_size: " << header.box_seg_size << ")";
}

}  // namespace Corvane
