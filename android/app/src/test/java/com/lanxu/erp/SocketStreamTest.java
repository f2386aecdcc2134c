package com.lanxu.erp;

import static org.junit.Assert.assertArrayEquals;
import static org.junit.Assert.assertEquals;
import static org.junit.Assert.assertNull;
import static org.junit.Assert.assertThrows;

import java.io.File;
import java.io.IOException;
import java.net.InetAddress;
import java.net.ServerSocket;
import java.net.Socket;
import java.util.concurrent.CompletableFuture;
import java.util.concurrent.ExecutionException;
import java.util.concurrent.TimeUnit;
import javax.net.ssl.SSLContext;
import javax.net.ssl.SSLServerSocketFactory;
import javax.net.ssl.SSLSocketFactory;
import org.junit.AfterClass;
import org.junit.BeforeClass;
import org.junit.Test;
import org.junit.function.ThrowingRunnable;

public class SocketStreamTest {

    private static final byte[] HELLO = "hello".getBytes();
    private static File keys;

    /** A server that is trusted here, whose certificate bears the name "localhost" and no address. */
    @BeforeClass
    public static void makeCertificate() throws Exception {
        keys = File.createTempFile("keys", ".p12");
        keys.delete();
        String keytool = System.getProperty("java.home") + "/bin/keytool";
        new ProcessBuilder(
            (keytool +
                " -genkeypair -alias server -keyalg EC -dname CN=localhost -ext san=dns:localhost" +
                " -storetype PKCS12 -storepass secret -keystore " +
                keys).split(" ")
        )
            .inheritIO()
            .start()
            .waitFor();
        for (String store : new String[] { "keyStore", "trustStore" }) {
            System.setProperty("javax.net.ssl." + store, keys.getPath());
            System.setProperty("javax.net.ssl." + store + "Password", "secret");
        }
    }

    @AfterClass
    public static void removeCertificate() {
        keys.delete();
    }

    private interface Peer {
        void serve(Socket client) throws Exception;
    }

    private static int serve(ServerSocket server, Peer peer) {
        CompletableFuture.runAsync(() -> {
            try (server; Socket client = server.accept()) {
                peer.serve(client);
            } catch (Exception expected) {
                // The client refused or left.
            }
        });
        return server.getLocalPort();
    }

    private static int servePlain(Peer peer) throws IOException {
        return serve(new ServerSocket(0), peer);
    }

    private static int serveTlsEcho() throws IOException {
        return serve(SSLServerSocketFactory.getDefault().createServerSocket(0), SocketStreamTest::echo);
    }

    private static void echo(Socket client) throws IOException {
        client.getInputStream().transferTo(client.getOutputStream());
    }

    private static CompletableFuture<byte[]> readLater(SocketStream stream) {
        return CompletableFuture.supplyAsync(() -> {
            try {
                return stream.read();
            } catch (SocketStream.Failure failure) {
                throw new IllegalStateException(failure);
            }
        });
    }

    private static String failureOf(ThrowingRunnable work) {
        return assertThrows(SocketStream.Failure.class, work).kind;
    }

    @Test(timeout = 10000)
    public void writesWhileAReadWaits() throws Exception {
        SocketStream stream = new SocketStream("localhost", servePlain(SocketStreamTest::echo), false, 2000);
        CompletableFuture<byte[]> reading = readLater(stream);
        Thread.sleep(100);
        stream.write(HELLO);
        assertArrayEquals(HELLO, reading.get());
        stream.close();
    }

    @Test(timeout = 10000)
    public void tellsTheEnd() throws Exception {
        int port = servePlain(client -> client.getOutputStream().write(HELLO));
        SocketStream stream = new SocketStream("localhost", port, false, 2000);
        assertArrayEquals(HELLO, stream.read());
        assertNull(stream.read());
    }

    @Test(timeout = 10000)
    public void closingEndsAWaitingRead() throws Exception {
        for (boolean tls : new boolean[] { false, true }) {
            int port = tls ? serveTlsEcho() : servePlain(SocketStreamTest::echo);
            SocketStream stream = new SocketStream("localhost", port, tls, 2000);
            CompletableFuture<byte[]> reading = readLater(stream);
            Thread.sleep(100);
            stream.close();
            assertThrows(ExecutionException.class, () -> reading.get(2, TimeUnit.SECONDS));
        }
    }

    /** Most machines have two. */
    @Test(timeout = 10000)
    public void findsTheAddressThatAnswers() throws Exception {
        for (InetAddress address : InetAddress.getAllByName("localhost")) {
            int port = serve(new ServerSocket(0, 1, address), SocketStreamTest::echo);
            new SocketStream("localhost", port, false, 2000).close();
        }
    }

    @Test(timeout = 10000)
    public void encryptsAnOpenStream() throws Exception {
        int port = servePlain(client -> {
            client.getOutputStream().write(HELLO);
            SSLSocketFactory factory = SSLContext.getDefault().getSocketFactory();
            echo(factory.createSocket(client, null, true));
        });
        SocketStream stream = new SocketStream("localhost", port, false, 2000);
        assertArrayEquals(HELLO, stream.read());
        stream.startTls("localhost");
        stream.write(HELLO);
        assertArrayEquals(HELLO, stream.read());
        stream.close();
    }

    @Test(timeout = 10000)
    public void namesWhatWentWrong() throws Exception {
        int tlsPort = serveTlsEcho();
        assertEquals("certificate", failureOf(() -> new SocketStream("127.0.0.1", tlsPort, true, 2000)));

        int silent = servePlain(client -> Thread.sleep(5000));
        assertEquals("timeout", failureOf(() -> new SocketStream("localhost", silent, true, 200)));

        ServerSocket gone = new ServerSocket(0);
        gone.close();
        for (int port : new int[] { gone.getLocalPort(), 99999 }) {
            assertEquals("unreachable", failureOf(() -> new SocketStream("localhost", port, false, 2000)));
        }
    }
}
