import Capacitor
import SafariServices

/// Keeps what other apps hand over until the page asks for it.
@objc(SharedContentPlugin)
class SharedContentPlugin: CAPPlugin, CAPBridgedPlugin {
    let identifier = "SharedContentPlugin"
    let jsName = "SharedContent"
    let pluginMethods: [CAPPluginMethod] = []

    /// Below the folder that the page calls "storage".
    private let folder = "cache/shared"

    /// The system has put copies of the files into the app's inbox.
    func receive(_ files: [URL]) {
        // A file can also be shared from its preview, which would hide the page that asks what to do with it. Pages of
        // the web are left to the plugin that shows them: it opens no other until it has closed the one before.
        let page = bridge?.viewController
        if !(page?.presentedViewController is SFSafariViewController) { page?.dismiss(animated: true) }
        DispatchQueue.global().async {
            let offered = files.filter(\.isFileURL)
            let kept = self.keep(offered)
            let content: [String: Any] = ["files": kept, "missing": offered.count - kept.count]
            self.notifyListeners("received", data: content, retainUntilConsumed: true)
        }
    }

    /// One that can't be moved is left out. Each gets a path of its own: not every name fits into one, and the page may
    /// look for it when the next ones have come.
    private func keep(_ files: [URL]) -> [[String: String]] {
        let manager = FileManager.default
        let library = manager.urls(for: .libraryDirectory, in: .userDomainMask)[0]
        let storage = library.appendingPathComponent("NoCloud")
        try? manager.removeItem(at: storage.appendingPathComponent(folder))
        try? manager.createDirectory(at: storage.appendingPathComponent(folder), withIntermediateDirectories: true)
        return files.compactMap { file in
            let path = "\(folder)/\(UUID().uuidString)"
            do {
                try manager.moveItem(at: file, to: storage.appendingPathComponent(path))
                return ["path": path, "name": file.lastPathComponent]
            } catch {
                CAPLog.print("shared content", error)
                return nil
            }
        }
    }
}
