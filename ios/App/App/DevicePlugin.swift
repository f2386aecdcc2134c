import Capacitor
import UIKit

@objc(DevicePlugin)
class DevicePlugin: CAPPlugin, CAPBridgedPlugin {
    let identifier = "DevicePlugin"
    let jsName = "Device"
    let pluginMethods: [CAPPluginMethod] = [
        CAPPluginMethod(name: "getInfo", returnType: CAPPluginReturnPromise),
        CAPPluginMethod(name: "endProcess", returnType: CAPPluginReturnPromise)
    ]

    @objc func getInfo(_ call: CAPPluginCall) {
        DispatchQueue.main.async {
            let device = UIDevice.current
            call.resolve([
                "brand": "Apple",
                "manufacturer": "Apple",
                "device": device.name,
                "product": device.name,
                "model": device.model,
                "versionName": "\(device.systemName) \(device.systemVersion)",
                "deviceId": device.identifierForVendor?.uuidString ?? ""
            ])
        }
    }

    @objc func endProcess(_ call: CAPPluginCall) {
        exit(0)
    }
}
