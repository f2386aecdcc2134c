import Capacitor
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
        window?.makeKeyAndVisible()
    }
}

class MainViewController: CAPBridgeViewController {
    override func capacitorDidLoad() {
        bridge?.registerPluginInstance(StreamsPlugin())
        bridge?.registerPluginInstance(DevicePlugin())
        // The launch screen's colour shows until the page has one.
        webView?.isOpaque = false
        webView?.backgroundColor = UIColor(named: "LaunchBackground")
        webView?.scrollView.backgroundColor = .clear
    }
}
