package com.lanxu.erp;

import android.content.ContentResolver;
import android.content.ContentValues;
import android.graphics.Color;
import android.net.Uri;
import android.os.Build;
import android.provider.MediaStore;
import android.provider.Settings;
import android.util.Base64;
import android.view.Window;
import androidx.core.view.WindowCompat;
import com.getcapacitor.JSObject;
import com.getcapacitor.Plugin;
import com.getcapacitor.PluginCall;
import com.getcapacitor.PluginMethod;
import com.getcapacitor.annotation.CapacitorPlugin;
import java.io.IOException;
import java.io.OutputStream;

@CapacitorPlugin(name = "Device")
public class DevicePlugin extends Plugin {

    @PluginMethod
    public void getInfo(PluginCall call) {
        String id = Settings.Secure.getString(getContext().getContentResolver(), Settings.Secure.ANDROID_ID);
        call.resolve(
            new JSObject()
                .put("brand", Build.BRAND)
                .put("device", Build.DEVICE)
                .put("manufacturer", Build.MANUFACTURER)
                .put("model", Build.MODEL)
                .put("product", Build.PRODUCT)
                .put("sdkLevel", Build.VERSION.SDK_INT)
                .put("deviceId", id)
        );
    }

    @PluginMethod
    public void setNavigationBarIcons(PluginCall call) {
        boolean light = call.getBoolean("light", false);
        getActivity().runOnUiThread(() -> {
            Window window = getActivity().getWindow();
            WindowCompat.getInsetsController(window, window.getDecorView()).setAppearanceLightNavigationBars(!light);
            // Older systems put a shade behind them, in the colour of their own theme.
            if (Build.VERSION.SDK_INT >= Build.VERSION_CODES.O) window.setNavigationBarColor(Color.TRANSPARENT);
            call.resolve();
        });
    }

    @PluginMethod
    public void clearPictures(PluginCall call) {
        getActivity().runOnUiThread(() -> {
            getBridge().getWebView().clearCache(true);
            call.resolve();
        });
    }

    @PluginMethod
    public void keepPhoto(PluginCall call) {
        ContentValues description = new ContentValues();
        description.put(MediaStore.Images.Media.DISPLAY_NAME, call.getString("name"));
        description.put(MediaStore.Images.Media.MIME_TYPE, "image/jpeg");
        ContentResolver resolver = getContext().getContentResolver();
        Uri photos = MediaStore.Images.Media.EXTERNAL_CONTENT_URI;
        try (OutputStream content = resolver.openOutputStream(resolver.insert(photos, description))) {
            content.write(Base64.decode(call.getString("data", ""), Base64.DEFAULT));
            call.resolve();
        } catch (IOException | RuntimeException error) {
            call.reject(error.toString());
        }
    }

    @PluginMethod
    public void endProcess(PluginCall call) {
        getActivity().finishAndRemoveTask();
        System.exit(0);
    }
}
