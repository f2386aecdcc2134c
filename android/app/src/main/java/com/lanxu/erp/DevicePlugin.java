package com.lanxu.erp;

import android.Manifest;
import android.content.ContentResolver;
import android.content.ContentValues;
import android.content.pm.PackageInfo;
import android.content.pm.PackageManager;
import android.graphics.Color;
import android.net.Uri;
import android.os.Build;
import android.provider.MediaStore;
import android.provider.Settings;
import android.util.Base64;
import android.view.Window;
import androidx.core.view.WindowCompat;
import com.getcapacitor.JSObject;
import com.getcapacitor.PermissionState;
import com.getcapacitor.Plugin;
import com.getcapacitor.PluginCall;
import com.getcapacitor.PluginMethod;
import com.getcapacitor.annotation.CapacitorPlugin;
import com.getcapacitor.annotation.Permission;
import com.getcapacitor.annotation.PermissionCallback;
import java.io.IOException;
import java.io.OutputStream;
import java.util.Arrays;
import java.util.HashSet;

@CapacitorPlugin(
    name = "Device",
    permissions = {
        @Permission(alias = DevicePlugin.PHOTOS, strings = Manifest.permission.WRITE_EXTERNAL_STORAGE),
        // The page asks whether the user has given it.
        @Permission(alias = "camera", strings = Manifest.permission.CAMERA)
    }
)
public class DevicePlugin extends Plugin {

    static final String PHOTOS = "photos";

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
        // From Android 10 on every app may add photos of its own.
        boolean mayAdd = Build.VERSION.SDK_INT >= Build.VERSION_CODES.Q || getPermissionState(PHOTOS) == PermissionState.GRANTED;
        if (mayAdd) addPhoto(call);
        else requestPermissionForAlias(PHOTOS, call, "addPhoto");
    }

    @PermissionCallback
    private void addPhoto(PluginCall call) {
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

    /** Whether a package takes this app's place; the system installs any other one beside it. */
    @PluginMethod
    public void isUpgrade(PluginCall call) {
        PackageManager packages = getContext().getPackageManager();
        String file = Uri.parse(call.getString("path", "")).getPath();
        try {
            PackageInfo own = packages.getPackageInfo(getContext().getPackageName(), PackageManager.GET_SIGNATURES);
            PackageInfo offered = packages.getPackageArchiveInfo(file, PackageManager.GET_SIGNATURES);
            call.resolve(new JSObject().put("value", offered != null && isSameApp(own, offered)));
        } catch (PackageManager.NameNotFoundException | RuntimeException error) {
            call.reject(error.toString());
        }
    }

    /** Newer systems tell of certificates in more detail, but some of them not those of a file. */
    private static boolean isSameApp(PackageInfo own, PackageInfo offered) {
        return (
            own.packageName.equals(offered.packageName) &&
            offered.signatures != null &&
            new HashSet<>(Arrays.asList(own.signatures)).equals(new HashSet<>(Arrays.asList(offered.signatures)))
        );
    }

    @PluginMethod
    public void endProcess(PluginCall call) {
        getActivity().finishAndRemoveTask();
        System.exit(0);
    }
}
