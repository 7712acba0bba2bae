// The switchboard of the client trace: it holds the trace options, applies the filters and chooses the writer.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "BasisClient/Synchronization/SpinLock.hpp"
#include "Interfaces/Corvane/impl/trace/TraceIdentity.hpp"
#include "interfaces-common/TraceFlags.hpp"
#include "interfaces-common/TraceStreamWriter.hpp"
#include "interfaces-common/TraceStreamer.hpp"
#include "zemt/memory.hpp"
#include "zemt/shared_ptr.hpp"

namespace Corvane {

class GlobalTraceManager;
class PropertyMap;
class Runtime;
class TraceWriter;
class TraceWriterMap;

/// There is one runtime tracer, and one tracer for each connection. A connection tracer follows the runtime tracer, its
/// parent, in options and file, until it is given options of its own.
///
/// Any thread may call any operation; only `zemtc::bad_alloc` is ever thrown. Locks, in the order of taking:
///
///     the locks of a connection and its sessions
///     the manager's load mutex, then the locks of the secure store
///     the control mutex      one for the process: options, templates, identities, the registry, the writer map
///     a tracer's pointer lock    only to copy or exchange its pointers to options and writer
///     a writer's mutex       the application's callbacks run under it, and must not call the library
///
/// Writing takes only the last two.
class Tracer : public InterfacesCommon::TraceStreamWriter {
public:
    using ExternalTraceWriter = void (*)(const char* text, std::size_t length);
    using TraceCallback = void (*)(const char* category, int level, const char* text, std::size_t length,
                                   void* context);

    /// A runtime tracer that traces nothing yet. Without a manager it loads no options and nobody follows it.
    explicit Tracer(zemtc::allocator& allocator, GlobalTraceManager* manager = nullptr);

    /// The tracer of a connection, named "conn:" and the client connection id. It takes the options and the writer of
    /// `parent`, which must outlive it, and registers with the parent's manager.
    Tracer(zemtc::allocator& allocator, Tracer& parent, const TraceIdentity& identity);

    Tracer(const Tracer&) = delete;
    Tracer& operator=(const Tracer&) = delete;
    ~Tracer() override;

    /// For the end of the connection, which its tracer may outlive: writes what is buffered, removes the application's
    /// callback and leaves the manager's registry. Nothing is traced afterwards.
    void endConnectionTrace() noexcept;

    // Writing.

    InterfacesCommon::TraceStreamer& getTraceStreamer() noexcept { return m_traceStreamer; }

    /// Returns the calling thread's stream when the category is traced at `level` or an external trace writer is
    /// installed, else null. The SQL trace also shows the lines of distribution.
    zemtc::ostream* getForceStream(InterfacesCommon::Trace::Type type, Corvane_TraceLevel level);

    /// The bytes that a packet dump shows of each part: all when negative; 0 selects the short form.
    std::int64_t getPacketSizeLimit() const noexcept { return m_packetSizeLimit.load(std::memory_order_relaxed); }

    void write(const char* text, std::size_t length) override;
    void setCurrentTypeAndLevel(InterfacesCommon::Trace::Type type, Corvane_TraceLevel level) override;

    /// Makes the writer hand over what it has buffered, and end an open error section.
    virtual void flushTrace();

    // Options. The runtime tracer ignores the first three while options from a property map are in force.

    /// A connection tracer stops following its parent, and writes to its own writer from now on.
    void setTraceOptions(const InterfacesCommon::TraceFlags& options);
    /// `text` and `compact` are those of `TraceFlags`. A null text switches everything off.
    void setTraceOptions(const char* text, bool compact);

    /// Null stands for "CORVANE-%p.txt". TraceFileNames.hpp explains the placeholders. The runtime tracer also ignores
    /// this while it has an external trace writer.
    void setFileNameTemplate(const char* fileNameTemplate);
    /// Returns the template in force, which for a follower is its parent's.
    zemtc::string getTraceFileNameTemplate() const;

    /// Sets options and template of the runtime tracer from the keys DEBUG, CSE, SQL, API, PACKET, DISTRIBUTION,
    /// TIMING, FLUSH and FILENAME, and removes an external trace writer. A map that switches nothing on returns to the
    /// options of the environment or the user configuration.
    void setTraceOptions(const PropertyMap& properties);
    void getTraceOptions(PropertyMap& properties) const;

    /// A connection tracer follows its parent again; the runtime tracer loads its options anew.
    void enableGlobalRuntimeTracing();
    bool isFollowingGlobalTracer() const noexcept { return m_followGlobalTracer.load(std::memory_order_relaxed); }

    // The connection's identity. It hands it over at every change, also while the trace is off.

    /// Applies the filters anew, and changes to the file of the application user if each has one.
    void refreshConnTracingStatus(const TraceIdentity& identity);
    /// The same, and renames the connection's own file. For the moment when the connect has given it its ids.
    void refreshTraceFilename(const TraceIdentity& identity);

    /// Whether the connection must keep its statement hash up to date, because a filter looks at it.
    bool isStatementHashFiltering() const noexcept { return m_statementHashFiltering.load(std::memory_order_relaxed); }

    // Errors.

    /// Counts an error if it is the one at which the trace is to stop. Returns whether it has occurred often enough.
    bool incrementErrorCounter(std::int32_t errorCode) noexcept;
    /// Switches every category off: for the whole process, unless this tracer has a writer of its own.
    void stopTraceWriting();
    /// If the trace is held back until certain errors occur, tells the writer that the calling thread has traced one.
    void markError(std::int32_t errorCode) noexcept;

    // Destinations other than a file.

    /// Sends the trace of the runtime tracer and its followers to the application's function. It is refused while
    /// ZQBSQL_EXTERNALWRITER_OFF is set. Null removes it, switches the trace off and then loads the options anew.
    void setExternalTraceWriter(ExternalTraceWriter writer);
    bool hasExternalTraceWriter() const noexcept { return m_externalTraceWriter.load(std::memory_order_relaxed); }
    /// Does nothing without such a function.
    void callExternalTraceWriter(const char* text, std::size_t length);

    /// Both take effect with the `setTraceOptions` that follows. A null callback, or the size 0, ends that destination,
    /// and the tracer follows its parent again.
    void setTraceCallback(TraceCallback callback, void* context);
    void setOutputBufferSize(std::size_t size);
    /// Ends both, whichever there is, and discards the buffer's text. For a connection that changes hands.
    void forgetOwnDestinations();

    /// These read the buffer of `setOutputBufferSize` as `ReadBackBuffer` describes, and return 0 without one.
    std::size_t readBufferedTraceLine(char* buffer, std::size_t size);
    std::size_t readBufferedTrace(char* buffer, std::size_t size, bool byLines);
    std::size_t getBufferedTraceBytesAvailable();

private:
    friend class GlobalTraceManager;

    using Options = zemtc::shared_ptr<const InterfacesCommon::TraceFlags>;
    using Writer = zemtc::shared_ptr<TraceWriter>;

    /// Who shares a file, as the runtime tracer's template says.
    enum class Sharing { Process, ApplicationUser, Connection };

    static SynchronizationClient::SystemMutex& controlMutex() noexcept;

    // These take the locks that they need.
    void load(const char* fileNameTemplate, const InterfacesCommon::TraceFlags* options);
    Options copyOptions() const noexcept;
    Writer copyWriter() const noexcept;
    Writer copyOwnWriter() const noexcept;

    // These need the control mutex.
    bool storeTemplate(const char* fileNameTemplate);
    void storeOptions(Options options) noexcept;
    void storeIdentity(const TraceIdentity& identity);
    void applyChange(bool templateChanged = false);
    void settle(bool renameOwnFile);
    void chooseWriter(bool renameOwnFile);
    void useWriter(Writer writer, bool isFromMap) noexcept;
    TraceWriter& ownWriter();
    void removeExternalTraceWriter() noexcept;
    bool isFollower() const noexcept { return m_parent != nullptr && isFollowingGlobalTracer(); }
    const Tracer& leader() const noexcept { return isFollower() ? *m_parent : *this; }
    TraceWriterMap& writerMap() const noexcept { return *(m_parent != nullptr ? m_parent : this)->m_traceWriters; }
    Sharing sharing() const noexcept;
    bool isConnIncludedByFilters() const noexcept;
    TraceIdentity identity() const noexcept;
    Runtime* runtime() const noexcept;
    std::uint64_t optionsWord() const noexcept;
    void flushAtExit() noexcept;

    zemtc::allocator& m_allocator;
    GlobalTraceManager* const m_traceManager;
    Tracer* const m_parent = nullptr;

    // Under the control mutex.
    zemtc::string m_fileNameTemplate{m_allocator};
    std::int64_t m_clientConnectionId = 0;
    std::int32_t m_serverConnectionId = 0;
    zemtc::string m_applicationUser{m_allocator};
    zemtc::string m_sqlUser{m_allocator};
    zemtc::string m_statementHash{m_allocator};
    bool m_optionsFromProperties = false;
    bool m_ended = false;
    bool m_writerIsFromMap = false;
    zemtc::auto_ptr<TraceWriterMap> m_traceWriters;  ///< Only the runtime tracer has one.

    // Changed under the control mutex and the pointer lock, read under either.
    mutable SynchronizationClient::impl::SpinLock m_pointerLock;
    Options m_traceFlags;  ///< Empty for everything off.
    Writer m_ownWriter;    ///< Made when it is first needed.
    Writer m_writer;       ///< The one in use: the own, the parent's own or one of the map.

    // Changed under the control mutex, read without a lock.
    std::atomic<bool> m_followGlobalTracer = true;
    std::atomic<bool> m_externalTraceWriter = false;
    std::atomic<bool> m_statementHashFiltering = false;
    std::atomic<std::int64_t> m_packetSizeLimit = -1;

    std::atomic<std::int64_t> m_errorCounter = 0;  ///< Never reset.

    /// The last member, since its destructor hands pending text to `write`. Its flag word is that of the options, or 0
    /// while the connection is filtered out.
    InterfacesCommon::TraceStreamer m_traceStreamer{this, m_allocator};
};

}  // namespace Corvane
