package com.lanxu.erp;

import android.content.Intent;
import android.content.pm.ActivityInfo;
import android.content.res.Configuration;
import android.graphics.Color;
import android.os.Bundle;
import android.os.Environment;
import android.view.View;
import android.webkit.WebView;
import androidx.activity.EdgeToEdge;
import androidx.core.graphics.Insets;
import androidx.core.view.ViewCompat;
import androidx.core.view.WindowInsetsCompat;
import com.getcapacitor.BridgeActivity;
import com.getcapacitor.Logger;
import com.getcapacitor.WebViewListener;
import java.io.File;
import java.util.Locale;

public class MainActivity extends BridgeActivity {

    /** What the system bars cover of the page. */
    private Insets covered = Insets.NONE;
    /** What the page asks for. */
    private int orientation = ActivityInfo.SCREEN_ORIENTATION_UNSPECIFIED;

    @Override
    protected void onCreate(Bundle savedInstanceState) {
        registerPlugin(StreamsPlugin.class);
        registerPlugin(DevicePlugin.class);
        registerPlugin(SharedContentPlugin.class);
        // An app that is restored, or comes from the list of recent ones, gets the intent of long ago once more.
        boolean isRecent = (getIntent().getFlags() & Intent.FLAG_ACTIVITY_LAUNCHED_FROM_HISTORY) != 0;
        if (savedInstanceState != null || isRecent) setIntent(new Intent(Intent.ACTION_MAIN));
        removeOldPhotos();
        super.onCreate(savedInstanceState);
        setRequestedOrientation(orientation);
    }

    /** Also gets the intent that starts the app. All plugins read it, and another app can put in what none can read. */
    @Override
    protected void onNewIntent(Intent intent) {
        try {
            intent.hasExtra(Intent.EXTRA_STREAM);
        } catch (RuntimeException error) {
            Logger.error("unreadable intent", error);
            intent.replaceExtras((Bundle) null);
        }
        super.onNewIntent(intent);
    }

    /** The camera writes into this folder what a page asks for, and no page is left that does. */
    private void removeOldPhotos() {
        File folder = getExternalFilesDir(Environment.DIRECTORY_PICTURES);
        File[] photos = folder == null ? null : folder.listFiles();
        if (photos != null) for (File photo : photos) photo.delete();
    }

    @Override
    protected void load() {
        super.load();
        WebView page = bridge.getWebView();
        // The page names the width that it is drawn for and is scaled to the screen.
        page.getSettings().setUseWideViewPort(true);
        page.getSettings().setLoadWithOverviewMode(true);
        // The window's colour shows until the page has one.
        page.setBackgroundColor(Color.TRANSPARENT);
        followTextSize(page);
        drawBehindSystemBars(page);
    }

    @Override
    public void onConfigurationChanged(Configuration configuration) {
        super.onConfigurationChanged(configuration);
        // A folding phone becomes a tablet when it opens.
        setRequestedOrientation(orientation);
        if (bridge != null) followTextSize(bridge.getWebView());
    }

    /** A web view alone asks for the system's text size only when it starts, and takes sizes at which no layout holds. */
    private void followTextSize(WebView page) {
        float scale = Math.min(getResources().getConfiguration().fontScale, 1.3f);
        page.getSettings().setTextZoom(Math.round(scale * 100));
    }

    /** Only tablets turn; a phone stays upright. */
    @Override
    public void setRequestedOrientation(int orientation) {
        this.orientation = orientation;
        boolean isTablet = getResources().getConfiguration().smallestScreenWidthDp >= 600;
        super.setRequestedOrientation(isTablet ? orientation : ActivityInfo.SCREEN_ORIENTATION_PORTRAIT);
    }

    /** The page reaches below the system bars, but ends above the keyboard. */
    private void drawBehindSystemBars(WebView page) {
        EdgeToEdge.enable(this);
        ViewCompat.setOnApplyWindowInsetsListener((View) page.getParent(), (frame, insets) -> {
            Insets bars = insets.getInsets(WindowInsetsCompat.Type.systemBars() | WindowInsetsCompat.Type.displayCutout());
            int keyboard = insets.getInsets(WindowInsetsCompat.Type.ime()).bottom;
            frame.setPadding(0, 0, 0, keyboard);
            covered = Insets.of(bars.left, bars.top, bars.right, keyboard > 0 ? 0 : bars.bottom);
            page.post(() -> tellCoveredEdges(page));
            return WindowInsetsCompat.CONSUMED;
        });
        // The edges are told in parts of the page's width, which also changes where the bars stay as they are.
        page.addOnLayoutChangeListener((view, left, top, right, bottom, oldLeft, oldTop, oldRight, oldBottom) -> {
            if (right - left != oldRight - oldLeft) tellCoveredEdges(page);
        });
        bridge.addWebViewListener(
            new WebViewListener() {
                @Override
                public void onPageLoaded(WebView loaded) {
                    tellCoveredEdges(loaded);
                }
            }
        );
    }

    /** Older web views don't tell a page where the bars lie: all get it in the variables that the style sheets read. */
    private void tellCoveredEdges(WebView page) {
        float hundredth = page.getWidth() / 100f;
        String edges = String.format(
            Locale.ROOT,
            "--safe-top: %fvw; --safe-right: %fvw; --safe-bottom: %fvw; --safe-left: %fvw",
            covered.top / hundredth,
            covered.right / hundredth,
            covered.bottom / hundredth,
            covered.left / hundredth
        );
        page.evaluateJavascript("document.documentElement.style.cssText += '; " + edges + "'", null);
    }
}
