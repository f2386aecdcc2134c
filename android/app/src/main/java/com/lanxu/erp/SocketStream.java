package com.lanxu.erp;

import java.io.IOException;
import java.net.InetSocketAddress;
import java.net.Socket;
import java.net.SocketTimeoutException;
import java.security.cert.CertificateException;
import java.util.Arrays;
import javax.net.ssl.SSLParameters;
import javax.net.ssl.SSLPeerUnverifiedException;
import javax.net.ssl.SSLSocket;
import javax.net.ssl.SSLSocketFactory;

/** A connection to a server; one read and one write may wait at the same time. Its test runs on any JDK. */
final class SocketStream {

    static final class Failure extends IOException {

        /** "timeout", "unreachable", "certificate" or "closed": the page knows these names. */
        final String kind;

        Failure(String kind, Exception cause) {
            super(cause.toString(), cause);
            this.kind = kind;
        }
    }

    private final Socket plain = new Socket();
    private final int timeout;
    private volatile Socket socket = plain;

    SocketStream(String host, int port, boolean tls, int timeout) throws Failure {
        this.timeout = timeout;
        try {
            plain.setTcpNoDelay(true);
            plain.connect(new InetSocketAddress(host, port), timeout);
        } catch (IOException | RuntimeException error) {
            // An app that is denied the network gets a SecurityException, for one.
            close();
            throw new Failure(error instanceof SocketTimeoutException ? "timeout" : "unreachable", error);
        }
        if (tls) startTls(host);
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
