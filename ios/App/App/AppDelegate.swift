import Capacitor
import CapawesomeCapacitorAppShortcuts
import UIKit

@main
class AppDelegate: UIResponder, UIApplicationDelegate {}

/// Info.plist names it; newer systems start no app without one.
class SceneDelegate: UIResponder, UIWindowSceneDelegate {
    var window: UIWindow?

    func scene(
        _ scene: UIScene,
        willConnectTo session: UISceneSession,
        options connectionOptions: UIScene.ConnectionOptions
    ) {
        guard let scene = scene as? UIWindowScene else { return }
        window = UIWindow(windowScene: scene)
        window?.rootViewController = MainViewController()
        // Loads the plugins, which keep what has started the app until the page listens.
        window?.makeKeyAndVisible()
        if let shortcut = connectionOptions.shortcutItem { tellShortcut(shortcut) }
        self.scene(scene, openURLContexts: connectionOptions.urlContexts)
    }

    func scene(_ scene: UIScene, openURLContexts contexts: Set<UIOpenURLContext>) {
        let files = contexts.map(\.url)
        guard !files.isEmpty, let page = window?.rootViewController as? MainViewController else { return }
        page.sharedContent.receive(files)
    }

    func windowScene(
        _ windowScene: UIWindowScene,
        performActionFor shortcutItem: UIApplicationShortcutItem,
        completionHandler: @escaping (Bool) -> Void
    ) {
        tellShortcut(shortcutItem)
        completionHandler(true)
    }

    private func tellShortcut(_ shortcut: UIApplicationShortcutItem) {
        NotificationCenter.default.post(
            name: NSNotification.Name(AppShortcutsPlugin.notificationName),
            object: nil,
            userInfo: [AppShortcutsPlugin.userInfoShortcutItemKey: shortcut]
        )
    }
}

class MainViewController: CAPBridgeViewController {
    let sharedContent = SharedContentPlugin()

    override func capacitorDidLoad() {
        bridge?.registerPluginInstance(StreamsPlugin())
        bridge?.registerPluginInstance(DevicePlugin())
        bridge?.registerPluginInstance(sharedContent)
        // The launch screen's colour shows until the page has one.
        webView?.isOpaque = false
        webView?.backgroundColor = UIColor(named: "LaunchBackground")
        webView?.scrollView.backgroundColor = .clear
    }

    /// The page asks for light or dark icons; the status bar's plugin takes that back each time this view appears anew.
    override func setStatusBarStyle(_ statusBarStyle: UIStatusBarStyle) {
        if statusBarStyle != .default { super.setStatusBarStyle(statusBarStyle) }
    }
}
