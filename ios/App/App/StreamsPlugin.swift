import Capacitor

/// Gives the page connections to any server.
@objc(StreamsPlugin)
class StreamsPlugin: CAPPlugin, CAPBridgedPlugin {
    let identifier = "StreamsPlugin"
    let jsName = "Streams"
    let pluginMethods: [CAPPluginMethod] = [
        CAPPluginMethod(name: "connect", returnType: CAPPluginReturnPromise),
        CAPPluginMethod(name: "read", returnType: CAPPluginReturnPromise),
        CAPPluginMethod(name: "write", returnType: CAPPluginReturnPromise),
        CAPPluginMethod(name: "startTls", returnType: CAPPluginReturnPromise),
        CAPPluginMethod(name: "close", returnType: CAPPluginReturnPromise),
        CAPPluginMethod(name: "closeAll", returnType: CAPPluginReturnPromise)
    ]

    private let queue = DispatchQueue(label: "streams")
    /// Touched on the queue only.
    private var streams: [String: SocketStream] = [:]

    @objc func connect(_ call: CAPPluginCall) {
        let id = UUID().uuidString
        let stream = SocketStream(timeout: call.getInt("timeout", 0))
        queue.sync { streams[id] = stream }
        let host = call.getString("host", "")
        stream.open(host: host, port: call.getInt("port", 0), tls: call.getBool("tls", false)) { failure in
            guard let failure else { return call.resolve(["id": id]) }
            self.queue.sync { self.streams[id] = nil }
            call.reject(failure.message, failure.kind)
        }
    }

    @objc func read(_ call: CAPPluginCall) {
        stream(of: call)?.read { bytes, failure in
            if let failure { return call.reject(failure.message, failure.kind) }
            guard let bytes else { return call.resolve([:]) }
            call.resolve(["data": bytes.base64EncodedString()])
        }
    }

    @objc func write(_ call: CAPPluginCall) {
        let bytes = Data(base64Encoded: call.getString("data", "")) ?? Data()
        stream(of: call)?.write(bytes) { self.answer(call, $0) }
    }

    @objc func startTls(_ call: CAPPluginCall) {
        stream(of: call)?.startTls(host: call.getString("host", "")) { self.answer(call, $0) }
    }

    @objc func close(_ call: CAPPluginCall) {
        let id = call.getString("id", "")
        queue.sync { streams.removeValue(forKey: id) }?.close()
        call.resolve()
    }

    /// For a page that starts: the one before it may have left some open.
    @objc func closeAll(_ call: CAPPluginCall) {
        queue.sync {
            streams.values.forEach { $0.close() }
            streams = [:]
        }
        call.resolve()
    }

    /// The stream that a call is for; without one the call has failed.
    private func stream(of call: CAPPluginCall) -> SocketStream? {
        let id = call.getString("id", "")
        let stream = queue.sync { streams[id] }
        if stream == nil { call.reject("closed", "closed") }
        return stream
    }

    private func answer(_ call: CAPPluginCall, _ failure: SocketStream.Failure?) {
        if let failure { return call.reject(failure.message, failure.kind) }
        call.resolve()
    }
}
