// An exception's life: construction, sharing, details, and its registration on the thread.
#include "zemt/exception.hpp"

#include <utility>

#include "zemt/impl/exception_data.hpp"
#include "zemt/import.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

using zemtc_extern::import;

/// The source name that faults of the throw machinery carry. It and its line numbers are part of the error texts.
constexpr const char* sourceName = "zemt/base/impl/exception";

constexpr char suppressStackTrace = 0;

std::uintptr_t asLink(const exception* error) noexcept {
    return reinterpret_cast<std::uintptr_t>(error);
}

}  // namespace

constinit const void* const exception::CALLER_SUPPRESS_STACK_TRACE = &suppressStackTrace;

exception::exception(const char* file, int line, int errorNumber, const char* message, const void*) noexcept
    : file_(import::stdFileName(file)), line_(line), number_(errorNumber) {
    init_(default_allocator(), message);
}

exception::exception(const char* file, int line, const error_code& code, const void*) noexcept
    : exception(default_allocator(), file, line, code) {}

exception::exception(allocator& owner, const char* file, int line, const error_code& code) noexcept
    : file_(import::stdFileName(file)), line_(line), number_(code.value()) {
    init_(owner, code.text());
}

exception::exception(exception_data* data) noexcept : data_(data), file_("UNDEFINED FILE NAME") {
    if (data_ != nullptr) {
        data_->increment();
        current_ = &data_->last_node();
        file_ = file();
        line_ = line();
        number_ = error_no();
    }
}

exception::exception(const exception& other) noexcept {
    share_(other);
    if (other.registrationLink_ != not_registered) {
        register_on_thread_();
        other.unregister_on_thread();
    }
}

exception& exception::operator=(const exception& other) noexcept {
    if (this != &other) {
        exception previous(other);
        swap_(previous);
        previous.mark_processed();
    }
    return *this;
}

exception::~exception() {
    unregister_on_thread();
    current_ = nullptr;
    if (data_ == nullptr || !data_->decrement()) {
        return;
    }
    if (!data_->is_processed()) {
        data_->increment();  // the hook may make and drop copies
        import::forgotten_exception(*this);
    }
    exception_data::destroy_chain(data_);
}

void exception::init_(allocator& owner, const char* message) noexcept {
    data_ = exception_data::create(owner, file_, line_, number_, message);
    current_ = data_ != nullptr ? &data_->head() : nullptr;
}

void exception::share_(const exception& other) noexcept {
    data_ = other.data_;
    current_ = other.current_;
    file_ = other.file_;
    line_ = other.line_;
    number_ = other.number_;
    printCallback_ = other.printCallback_;
    if (data_ != nullptr) {
        data_->increment();
    }
}

void exception::swap_(exception& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(current_, other.current_);
    std::swap(file_, other.file_);
    std::swap(line_, other.line_);
    std::swap(number_, other.number_);
    std::swap(printCallback_, other.printCallback_);
}

void exception::copy(auto_object<exception>& holder) const noexcept {
    if (holder.get() != this) {
        holder.emplace().share_(*this);
    }
}

// ---- Reading

const char* exception::what() const noexcept {
    return data_ != nullptr ? data_->head().message().text() : getBadAllocMsg(number_, file_, line_);
}

int exception::error_no() const noexcept {
    return data_ != nullptr ? data_->head().error_no() : number_;
}

const char* exception::file() const noexcept {
    return data_ != nullptr && data_->head().file() != nullptr ? data_->head().file() : file_;
}

int exception::line() const noexcept {
    return data_ != nullptr ? data_->head().line() : line_;
}

const exception_node* exception::begin() const noexcept {
    mark_processed();
    return data_ != nullptr ? &data_->head() : nullptr;
}

exception exception::get_next() const noexcept {
    mark_processed();
    return exception(data_ != nullptr ? data_->next() : nullptr);
}

const char* exception::get_msgarg_by_name(const char* name) const noexcept {
    if (name == nullptr || *name == '\0') {
        return "";
    }
    for (exception_data* data = data_; data != nullptr; data = data->next()) {
        data->set_processed(true);
        if (const char* value = data->head().message().get_param_value_by_name(name)) {
            return value;
        }
    }
    return "";
}

void exception::mark_processed() const noexcept {
    if (data_ != nullptr) {
        data_->set_processed(true);
    }
}

bool exception::is_processed() const noexcept {
    return data_ != nullptr && data_->is_processed();
}

void exception::dump() const {
    import::caught_exception(*this);
    mark_processed();
}

// ---- Adding details

void exception::append_message(const char* file, int line, int errorNumber, const char* text) noexcept {
    if (data_ == nullptr || current_->status_ != exception_node::complete) {
        return;
    }
    data_->set_processed(false);
    if (exception_node* node = data_->append_node(import::stdFileName(file), line, errorNumber, text)) {
        current_ = node;
    } else {
        current_->status_ = exception_node::message_lost;
    }
}

void exception::define_argument(const char* name, const char* value, bool replace) noexcept {
    if (name == nullptr || value == nullptr || data_ == nullptr) {
        return;
    }
    data_->set_processed(false);
    if (current_->status_ == exception_node::complete &&
        !current_->message_.new_param(data_->get_allocator(), name, value, replace)) {
        current_->status_ = exception_node::parameter_lost;
    }
}

void exception::append_exp(const exception& other) noexcept {
    if (this == &other) {
        return;
    }
    other.unregister_on_thread();
    if (data_ != nullptr && other.data_ != nullptr && data_->append_chain(*other.data_)) {
        data_->set_processed(false);
    }
}

// ---- Registration and throwing

void exception::register_on_thread() const noexcept {
    if (register_on_thread_()) {
        import::get_unhandled_callback()->add_recent_exception(*this);
    }
}

bool exception::register_on_thread_() const noexcept {
    if (registrationLink_ != not_registered) {
        return false;
    }
    zemtc_extern::unhandled& hooks = *import::get_unhandled_callback();
    const exception* head = hooks.get_registered_exception();
    if (head == this) {
        import::abort(sourceName, 682, "Infinite recursion on exc");
    }
    registrationLink_ = asLink(head);
    hooks.register_exception(*this);
    return true;
}

bool exception::unregister_on_thread() const noexcept {
    if (!unregister_on_thread_()) {
        return false;
    }
    import::unhandled_exception(*this);
    registrationLink_ = not_registered;
    return true;
}

bool exception::unregister_on_thread_() const noexcept {
    if (registrationLink_ == not_registered) {
        return false;
    }
    const exception* predecessor = nullptr;
    const exception* entry = get_first_registered();
    while (entry != nullptr && entry != this) {
        predecessor = std::exchange(entry, entry->get_next_registered());
    }
    if (entry == nullptr) {
        logic_error(sourceName, 728, zemt__ERR_ZEMT_NOT_REGISTERED()).register_on_thread();
        return true;
    }
    if (predecessor != nullptr) {
        predecessor->registrationLink_ = registrationLink_;
    } else if (const exception* successor = get_next_registered()) {
        import::get_unhandled_callback()->register_exception(*successor);
    } else {
        import::get_unhandled_callback()->unregister_exception(*this);
    }
    registrationLink_ = not_registered;
    return false;
}

exception* exception::get_next_registered() const noexcept {
    return registrationLink_ != not_registered ? reinterpret_cast<exception*>(registrationLink_) : nullptr;
}

exception* exception::get_first_registered() noexcept {
    exception* head = import::get_unhandled_callback()->get_registered_exception();
    return head != zemtc_extern::unhandled::no_list() ? head : nullptr;
}

void exception::prepare_throw() noexcept {
    register_on_thread_();
    if (data_ != nullptr) {
        data_->set_processed(false);
    }
}

void exception::do_throw() {
    prepare_throw();
    throw exception(*this);
}

void impl::throw_check_base::throw_returned() noexcept {
    import::abort(sourceName, 159, "Throwing an exception returned, aborting");
}

}  // namespace zemtc
