import Foundation
import Security

/// A connection to a server; one read and one write may wait at the same time.
class SocketStream: NSObject, StreamDelegate {
    struct Failure {
        /// "timeout", "unreachable", "certificate" or "closed": the page knows these names.
        let kind: String
        let message: String
    }

    typealias Done = (Failure?) -> Void

    private static let certificateErrors: [OSStatus] = [
        errSSLXCertChainInvalid, errSSLBadCert, errSSLUnknownRootCert, errSSLNoRootCert, errSSLCertExpired,
        errSSLCertNotYetValid, errSSLHostNameMismatch
    ]

    /// Everything below happens here.
    private let queue = DispatchQueue(label: "stream")
    private let timeout: Int
    private var input: InputStream?
    private var output: OutputStream?
    private var isReady = false
    private var failure: Failure?
    private var reader: ((Data?, Failure?) -> Void)?
    private var writer: Done?

    init(timeout: Int) {
        self.timeout = timeout
    }

    func open(host: String, port: Int, tls: Bool, done: @escaping Done) {
        queue.async { [self] in
            Stream.getStreamsToHost(withName: host, port: port, inputStream: &input, outputStream: &output)
            guard let input, let output else {
                return done(Failure(kind: "unreachable", message: "\(host):\(port)"))
            }
            input.delegate = self
            output.delegate = self
            CFReadStreamSetDispatchQueue(input, queue)
            CFWriteStreamSetDispatchQueue(output, queue)
            if tls { encrypt(host: host) }
            input.open()
            output.open()
            whenReady(done)
        }
    }

    func startTls(host: String, done: @escaping Done) {
        queue.async { [self] in
            isReady = false
            encrypt(host: host)
            whenReady(done)
        }
    }

    /// Gives the next bytes, or none at the end.
    func read(done: @escaping (Data?, Failure?) -> Void) {
        queue.async { [self] in
            if let failure { return done(nil, failure) }
            reader = done
            if input?.hasBytesAvailable == true || input?.streamStatus == .atEnd { deliver() }
        }
    }

    func write(_ bytes: Data, done: @escaping Done) {
        queue.async { [self] in
            if bytes.isEmpty { return done(nil) }
            whenWritable { [self] failure in
                if let failure { return done(failure) }
                let piece = [UInt8](bytes)
                let written = output?.write(piece, maxLength: piece.count) ?? -1
                if written < 0 {
                    fail(with: output?.streamError)
                    return done(self.failure)
                }
                write(bytes.dropFirst(written), done: done)
            }
        }
    }

    /// Ends a waiting read and write too.
    func close() {
        queue.async { [self] in fail(Failure(kind: "closed", message: "closed")) }
    }

    func stream(_ stream: Stream, handle event: Stream.Event) {
        switch event {
        case .hasBytesAvailable, .endEncountered:
            if stream === input { deliver() }
        case .hasSpaceAvailable:
            proceed()
        case .errorOccurred:
            fail(with: stream.streamError)
        default:
            break
        }
    }

    /// The system checks the certificate and its name.
    private func encrypt(host: String) {
        let settings = [kCFStreamSSLPeerName as String: host]
        let key = Stream.PropertyKey(rawValue: kCFStreamPropertySSLSettings as String)
        input?.setProperty(settings, forKey: key)
        output?.setProperty(settings, forKey: key)
    }

    /// An encrypted stream takes bytes only once both sides have agreed on the keys.
    private func whenReady(_ done: @escaping Done) {
        let limit = DispatchWorkItem { [self] in fail(Failure(kind: "timeout", message: "timeout")) }
        queue.asyncAfter(deadline: .now() + .milliseconds(timeout), execute: limit)
        whenWritable { [self] failure in
            limit.cancel()
            isReady = failure == nil
            done(failure)
        }
    }

    private func whenWritable(_ done: @escaping Done) {
        if let failure { return done(failure) }
        writer = done
        if output?.hasSpaceAvailable == true { proceed() }
    }

    private func proceed() {
        let done = writer
        writer = nil
        done?(nil)
    }

    private func deliver() {
        guard let done = reader, let input else { return }
        var buffer = [UInt8](repeating: 0, count: 0x10000)
        let length = input.read(&buffer, maxLength: buffer.count)
        if length < 0 { return fail(with: input.streamError) }
        reader = nil
        done(length > 0 ? Data(buffer[..<length]) : nil, nil)
    }

    private func fail(with error: Error?) {
        let error = error as NSError?
        let code = OSStatus(truncatingIfNeeded: error?.code ?? 0)
        var kind = isReady ? "closed" : "unreachable"
        if code == ETIMEDOUT { kind = "timeout" }
        if Self.certificateErrors.contains(code) { kind = "certificate" }
        fail(Failure(kind: kind, message: error?.localizedDescription ?? kind))
    }

    private func fail(_ failure: Failure) {
        if self.failure != nil { return }
        self.failure = failure
        input?.delegate = nil
        output?.delegate = nil
        input?.close()
        output?.close()
        let (reader, writer) = (self.reader, self.writer)
        self.reader = nil
        self.writer = nil
        reader?(nil, failure)
        writer?(failure)
    }
}
