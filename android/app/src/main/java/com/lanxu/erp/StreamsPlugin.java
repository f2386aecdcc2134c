package com.lanxu.erp;

import android.util.Base64;
import com.getcapacitor.JSObject;
import com.getcapacitor.Plugin;
import com.getcapacitor.PluginCall;
import com.getcapacitor.PluginMethod;
import com.getcapacitor.annotation.CapacitorPlugin;
import java.net.SocketException;
import java.util.Map;
import java.util.UUID;
import java.util.concurrent.ConcurrentHashMap;
import java.util.concurrent.ExecutorService;
import java.util.concurrent.Executors;

/** Gives the page connections to any server. */
@CapacitorPlugin(name = "Streams")
public class StreamsPlugin extends Plugin {

    private interface Work {
        JSObject run() throws SocketStream.Failure;
    }

    private final Map<String, SocketStream> streams = new ConcurrentHashMap<>();
    /** All plugins share one thread, which a waiting read would block. */
    private final ExecutorService threads = Executors.newCachedThreadPool();

    @PluginMethod
    public void connect(PluginCall call) {
        answer(call, () -> {
            String id = UUID.randomUUID().toString();
            streams.put(
                id,
                new SocketStream(
                    call.getString("host", ""),
                    call.getInt("port", 0),
                    call.getBoolean("tls", false),
                    call.getInt("timeout", 0)
                )
            );
            return new JSObject().put("id", id);
        });
    }

    @PluginMethod
    public void read(PluginCall call) {
        answer(call, () -> {
            byte[] bytes = stream(call).read();
            return new JSObject().put("data", bytes == null ? null : Base64.encodeToString(bytes, Base64.NO_WRAP));
        });
    }

    @PluginMethod
    public void write(PluginCall call) {
        answer(call, () -> {
            stream(call).write(Base64.decode(call.getString("data", ""), Base64.DEFAULT));
            return new JSObject();
        });
    }

    @PluginMethod
    public void startTls(PluginCall call) {
        answer(call, () -> {
            stream(call).startTls(call.getString("host", ""));
            return new JSObject();
        });
    }

    @PluginMethod
    public void close(PluginCall call) {
        SocketStream stream = streams.remove(call.getString("id", ""));
        if (stream != null) stream.close();
        call.resolve();
    }

    /** For a page that starts: the one before it may have left some open. */
    @PluginMethod
    public void closeAll(PluginCall call) {
        closeAll();
        call.resolve();
    }

    @Override
    protected void handleOnDestroy() {
        closeAll();
        threads.shutdown();
    }

    private void closeAll() {
        streams.values().forEach(SocketStream::close);
        streams.clear();
    }

    private SocketStream stream(PluginCall call) throws SocketStream.Failure {
        SocketStream stream = streams.get(call.getString("id", ""));
        if (stream == null) throw new SocketStream.Failure("closed", new SocketException("closed"));
        return stream;
    }

    private void answer(PluginCall call, Work work) {
        threads.execute(() -> {
            try {
                call.resolve(work.run());
            } catch (SocketStream.Failure failure) {
                call.reject(failure.getMessage(), failure.kind);
            } catch (RuntimeException error) {
                // Uncaught it would end the app.
                call.reject(error.toString(), "closed");
            }
        });
    }
}
