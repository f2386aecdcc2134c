package com.lanxu.erp;

import android.content.ContentResolver;
import android.content.Intent;
import android.database.Cursor;
import android.net.Uri;
import android.provider.OpenableColumns;
import com.getcapacitor.JSArray;
import com.getcapacitor.JSObject;
import com.getcapacitor.Logger;
import com.getcapacitor.Plugin;
import com.getcapacitor.annotation.CapacitorPlugin;
import java.io.File;
import java.io.FileOutputStream;
import java.io.IOException;
import java.io.InputStream;
import java.io.OutputStream;
import java.util.ArrayList;
import java.util.Collections;
import java.util.List;
import java.util.UUID;
import java.util.concurrent.ExecutorService;
import java.util.concurrent.Executors;

/** Keeps what other apps hand over until the page asks for it. */
@CapacitorPlugin(name = "SharedContent")
public class SharedContentPlugin extends Plugin {

    /** Below the folder that the page calls "storage". */
    private static final String FOLDER = "cache/shared";

    private final ExecutorService copying = Executors.newSingleThreadExecutor();

    /** Also gets the intent that has started the app. */
    @Override
    protected void handleOnNewIntent(Intent intent) {
        String action = intent.getAction();
        if (!Intent.ACTION_SEND.equals(action) && !Intent.ACTION_SEND_MULTIPLE.equals(action)) return;
        copying.execute(() -> {
            try {
                CharSequence text = intent.getCharSequenceExtra(Intent.EXTRA_TEXT);
                List<Uri> files = filesOf(intent);
                JSArray copies = copy(files);
                JSObject content = new JSObject().put("files", copies).put("missing", files.size() - copies.length());
                notifyListeners("received", content.put("text", text == null ? null : text.toString()), true);
            } catch (RuntimeException error) {
                // Uncaught it would end the app.
                Logger.error("shared content", error);
            }
        });
    }

    @Override
    protected void handleOnDestroy() {
        copying.shutdown();
    }

    /** Another app can put in anything. */
    private static List<Uri> filesOf(Intent intent) {
        List<?> content = Intent.ACTION_SEND.equals(intent.getAction())
            ? Collections.singletonList(intent.getParcelableExtra(Intent.EXTRA_STREAM))
            : intent.getParcelableArrayListExtra(Intent.EXTRA_STREAM);
        List<Uri> files = new ArrayList<>();
        if (content != null) for (Object file : content) if (file instanceof Uri) files.add((Uri) file);
        return files;
    }

    /**
     * The right to read them ends with the activity. One that can't be read is left out. Each gets a path of its own:
     * not every name fits into one, and the page may look for it when the next ones have come.
     */
    private JSArray copy(List<Uri> files) {
        File storage = getContext().getFilesDir();
        remove(new File(storage, FOLDER));
        new File(storage, FOLDER).mkdirs();
        JSArray copies = new JSArray();
        for (Uri file : files) {
            String path = FOLDER + "/" + UUID.randomUUID();
            try {
                copy(file, new File(storage, path));
                copies.put(new JSObject().put("path", path).put("name", nameOf(file)));
            } catch (IOException | RuntimeException error) {
                Logger.error("shared content", error);
            }
        }
        return copies;
    }

    private void copy(Uri source, File target) throws IOException {
        // Another app could ask for the app's own files, by their paths or by the addresses under which this one and
        // its plugins share.
        boolean isContent = ContentResolver.SCHEME_CONTENT.equals(source.getScheme());
        boolean isOwn = String.valueOf(source.getAuthority()).contains(getContext().getPackageName() + ".");
        if (!isContent || isOwn) throw new IOException("not offered: " + source);
        ContentResolver resolver = getContext().getContentResolver();
        try (InputStream input = resolver.openInputStream(source); OutputStream output = new FileOutputStream(target)) {
            if (input == null) throw new IOException("no content: " + source);
            byte[] piece = new byte[1 << 16];
            for (int length = input.read(piece); length >= 0; length = input.read(piece)) output.write(piece, 0, length);
        }
    }

    private String nameOf(Uri file) {
        String name = null;
        String[] columns = { OpenableColumns.DISPLAY_NAME };
        try (Cursor found = getContext().getContentResolver().query(file, columns, null, null, null)) {
            if (found != null && found.moveToFirst()) name = found.getString(0);
        } catch (RuntimeException error) {
            Logger.error("shared content", error);
        }
        if (name == null || name.isEmpty()) name = String.valueOf(file.getLastPathSegment());
        return name.substring(name.lastIndexOf('/') + 1);
    }

    private static void remove(File file) {
        File[] content = file.listFiles();
        if (content != null) for (File inner : content) remove(inner);
        file.delete();
    }
}
