package com.lanxu.erp;

import java.io.IOException;
import java.net.InetAddress;
import java.net.InetSocketAddress;
import java.net.Socket;
import java.net.SocketTimeoutException;
import java.security.cert.CertificateException;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.List;
import java.util.concurrent.Callable;
import java.util.concurrent.ExecutionException;
import java.util.concurrent.ExecutorService;
import java.util.concurrent.Executors;
import javax.net.ssl.SSLParameters;
import javax.net.ssl.SSLPeerUnverifiedException;
import javax.net.ssl.SSLSocket;
import javax.net.ssl.SSLSocketFactory;

/** A connection to a server; one read and one write may wait at the same time. Its test runs on any JDK. */
final class SocketStream {

    static final class Failure extends IOException {

        /** "timeout", "unreachable", "certificate" or "closed": the page knows these names. */
        final String kind;

        Failure(String kind, Throwable cause) {
            super(cause.toString(), cause);
            this.kind = kind;
        }
    }

    /** Milliseconds that an address has for itself before the next one is tried, too. */
    private static final int HEAD_START = 250;

    private static final ExecutorService attempts = Executors.newCachedThreadPool();

    private final Socket plain;
    private final int timeout;
    private volatile Socket socket;

    SocketStream(String host, int port, boolean tls, int timeout) throws Failure {
        this.timeout = timeout;
        try {
            plain = connect(host, port, timeout);
        } catch (Exception error) {
            // An app that is denied the network gets a SecurityException, for one.
            Throwable reason = error instanceof ExecutionException ? error.getCause() : error;
            throw new Failure(reason instanceof SocketTimeoutException ? "timeout" : "unreachable", reason);
        }
        socket = plain;
        if (tls) startTls(host);
    }

    /** Some addresses of a host may lead nowhere from here, so that the first one counts that answers. */
    private static Socket connect(String host, int port, int timeout) throws Exception {
        List<Callable<Socket>> tries = new ArrayList<>();
        for (InetAddress address : InetAddress.getAllByName(host)) {
            int delay = tries.size() * HEAD_START;
            tries.add(() -> {
                Thread.sleep(delay);
                Socket socket = new Socket();
                socket.connect(new InetSocketAddress(address, port), timeout);
                socket.setTcpNoDelay(true);
                // Another one was quicker.
                if (Thread.interrupted()) socket.close();
                return socket;
            });
        }
        return attempts.invokeAny(tries);
    }

    void startTls(String host) throws Failure {
        try {
            SSLSocketFactory factory = (SSLSocketFactory) SSLSocketFactory.getDefault();
            SSLSocket secure = (SSLSocket) factory.createSocket(plain, host, plain.getPort(), true);
            SSLParameters parameters = secure.getSSLParameters();
            // Without this a certificate for any other name passes.
            parameters.setEndpointIdentificationAlgorithm("HTTPS");
            secure.setSSLParameters(parameters);
            secure.setSoTimeout(timeout);
            secure.startHandshake();
            secure.setSoTimeout(0);
            socket = secure;
        } catch (IOException | RuntimeException error) {
            close();
            throw new Failure(tlsFailure(error), error);
        }
    }

    /** The next bytes, or null at the end. */
    byte[] read() throws Failure {
        try {
            byte[] buffer = new byte[0x10000];
            int length = socket.getInputStream().read(buffer);
            return length < 0 ? null : Arrays.copyOf(buffer, length);
        } catch (IOException error) {
            throw new Failure("closed", error);
        }
    }

    void write(byte[] bytes) throws Failure {
        try {
            socket.getOutputStream().write(bytes);
        } catch (IOException error) {
            throw new Failure("closed", error);
        }
    }

    /** Ends a waiting read and write too. The encrypted socket would wait for them, the plain one does not. */
    void close() {
        try {
            plain.close();
        } catch (IOException ignored) {
            // It is of no more use either way.
        }
    }

    private static String tlsFailure(Exception error) {
        if (error instanceof SocketTimeoutException) return "timeout";
        for (Throwable cause = error; cause != null; cause = cause.getCause()) {
            if (cause instanceof CertificateException || cause instanceof SSLPeerUnverifiedException) return "certificate";
        }
        return "unreachable";
    }
}
