import Capacitor
import UIKit

@main
class AppDelegate: UIResponder, UIApplicationDelegate {
    var window: UIWindow?

    func application(
        _ application: UIApplication,
        didFinishLaunchingWithOptions launchOptions: [UIApplication.LaunchOptionsKey: Any]?
    ) -> Bool {
        window = UIWindow(frame: UIScreen.main.bounds)
        window?.rootViewController = MainViewController()
        window?.makeKeyAndVisible()
        return true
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
