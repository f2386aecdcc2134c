import Capacitor
import UIKit
import WebKit

@objc(DevicePlugin)
class DevicePlugin: CAPPlugin, CAPBridgedPlugin {
    let identifier = "DevicePlugin"
    let jsName = "Device"
    let pluginMethods: [CAPPluginMethod] = [
        CAPPluginMethod(name: "getInfo", returnType: CAPPluginReturnPromise),
        CAPPluginMethod(name: "clearPictures", returnType: CAPPluginReturnPromise),
        CAPPluginMethod(name: "keepPhoto", returnType: CAPPluginReturnPromise),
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

    @objc func clearPictures(_ call: CAPPluginCall) {
        DispatchQueue.main.async {
            let caches: Set<String> = [WKWebsiteDataTypeDiskCache, WKWebsiteDataTypeMemoryCache]
            WKWebsiteDataStore.default().removeData(ofTypes: caches, modifiedSince: .distantPast) {
                call.resolve()
            }
        }
    }

    @objc func keepPhoto(_ call: CAPPluginCall) {
        guard let data = Data(base64Encoded: call.getString("data", "")), let photo = UIImage(data: data) else {
            return call.reject("not a photo")
        }
        UIImageWriteToSavedPhotosAlbum(photo, nil, nil, nil)
        call.resolve()
    }

    @objc func endProcess(_ call: CAPPluginCall) {
        exit(0)
    }
}
