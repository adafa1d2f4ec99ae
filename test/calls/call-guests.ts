/*
 * Brings bare WebRTC guests into calls on a relay, without any window. `openCall` starts the relay
 * and signs up one device, whose tokens let in all the guests that the returned function makes.
 * For each guest it opens a signalling socket, answers the offers that come there, and waits until
 * the transport stands or the socket is closed.
 */
import { SessionDescription, SignalRequest, SignalResponse } from "@livekit/protocol";
import { expect, onTestFinished } from "vitest";
import { RTCPeerConnection } from "werift";
import { WebSocket } from "ws";
import type { Limits } from "#relay/server/limits.ts";
import { emptyFolder } from "../folder.ts";
import { PlainDevice } from "../plain/plain-device.ts";
import { startRelay } from "../relay.ts";

/** A connection that stays on this computer. */
export function openConnection(): RTCPeerConnection {
  const connection = new RTCPeerConnection({
    iceServers: [],
    iceUseIpv4: false,
    iceUseIpv6: false,
    iceAdditionalHostAddresses: ["127.0.0.1"],
    iceInterfaceAddresses: { udp4: "127.0.0.1" },
  });
  onTestFinished(() => connection.close());
  return connection;
}

/** A call on a relay, into which guests come over real connections, on which they send whatever they like. */
export async function openCall(limits: Partial<Limits> = {}) {
  const relay = await startRelay({ folder: await emptyFolder(), callServer: { from: 3, port: 0 }, limits });
  const device = await new PlainDevice(relay.url).signUp();
  /** `route` may change where the guest looks for the call server. */
  return async (from = "127.0.0.1", room = "0", route = async (sdp: string) => sdp) => {
    // One character makes a whole room name: "0" becomes 32 zeros. Guests given the same character
    // ask for the same room.
    const { body } = await device.call(`GET /api/call/server?room=${room.repeat(32)}`);
    const address = `${relay.url.replace("http", "ws")}/rtc?access_token=${body.token}`;
    const socket = new WebSocket(address, { headers: { "x-forwarded-for": from } });
    const connection = openConnection();
    const say = (message: SignalRequest["message"]) => socket.send(new SignalRequest({ message }).toBinary());
    // Whoever says nothing for a quarter of a minute is gone.
    const pings = setInterval(() => say({ case: "ping", value: 0n }), 5000);
    socket.once("close", () => clearInterval(pings));
    const heard: SignalResponse["message"][] = [];
    socket.on("message", async (data: Buffer) => {
      const { message } = SignalResponse.fromBinary(new Uint8Array(data));
      heard.push(message);
      if (message.case !== "offer") return;
      // The offer has to be set before an answer can be made from it, and `route` changes it
      // before the connection learns any address.
      await connection.setRemoteDescription({ type: "offer", sdp: await route(message.value.sdp) });
      await connection.setLocalDescription(await connection.createAnswer());
      const { sdp = "" } = connection.localDescription ?? {};
      say({ case: "answer", value: new SessionDescription({ type: "answer", sdp, id: message.value.id }) });
    });
    const channel = () => connection.sctpTransport?.dtlsTransport;
    const isRefused = () => socket.readyState === socket.CLOSED;
    // A refused guest ends the wait too and is returned like any other, so a test can look at its
    // `socket` and at what it `heard`.
    await expect.poll(() => isRefused() || channel()?.state === "connected").toBe(true);
    // `send` writes straight to the DTLS layer, below SCTP, so the bytes needn't form a valid data
    // channel message.
    return { say, heard, socket, connection, send: (data: Buffer) => channel()?.sendData(data) };
  };
}
