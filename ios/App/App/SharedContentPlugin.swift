import Capacitor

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
        // A file can also be shared from its preview, which would hide the page that asks what to do with it.
        bridge?.viewController?.dismiss(animated: true)
        DispatchQueue.global().async {
            let offered = files.filter(\.isFileURL)
            let paths = self.keep(offered)
            let content: [String: Any] = ["paths": paths, "missing": offered.count - paths.count]
            self.notifyListeners("received", data: content, retainUntilConsumed: true)
        }
    }

    /// One that can't be moved is left out.
    private func keep(_ files: [URL]) -> [String] {
        let manager = FileManager.default
        let library = manager.urls(for: .libraryDirectory, in: .userDomainMask)[0]
        let storage = library.appendingPathComponent("NoCloud")
        try? manager.removeItem(at: storage.appendingPathComponent(folder))
        return files.enumerated().compactMap { index, file in
            let path = "\(folder)/\(index)/\(file.lastPathComponent)"
            let target = storage.appendingPathComponent(path)
            do {
                try manager.createDirectory(at: target.deletingLastPathComponent(), withIntermediateDirectories: true)
                try manager.moveItem(at: file, to: target)
                return path
            } catch {
                CAPLog.print("shared content", error)
                return nil
            }
        }
    }
}
