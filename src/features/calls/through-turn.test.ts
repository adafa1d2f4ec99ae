/*
 * Holds a call between two browser windows whose media may travel only through a TURN server, with
 * a UDP forwarder in Node on the way there. The test learns the server's port from the app, starts
 * the forwarder towards it and replaces `RTCPeerConnection` in both pages, all before the call
 * starts. Cutting the forwarder drops packets both ways without closing a socket, so the browsers
 * just stop getting answers.
 */
import { createSocket, type Socket } from "node:dgram";
import { once } from "node:events";
import { onTestFinished, test } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { hears } from "#test/calls/call-probe.ts";
import { reaches, soon, twoWindows } from "#test/calls/call-windows.ts";

/** A way to a UDP port of this machine that can be cut. Each sender keeps an address of its own, as behind a NAT. */
async function pathTo(target: number) {
  const entrance = createSocket("udp4");
  const exits = new Map<number, Socket>();
  onTestFinished(() => {
    for (const socket of [entrance, ...exits.values()]) socket.close();
  });
  await once(entrance.bind(0, "127.0.0.1"), "listening");
  const path = { port: entrance.address().port, isCut: false };
  entrance.on("message", (packet, { address, port }) => {
    const exit =
      exits.get(port) ??
      createSocket("udp4", (reply) => path.isCut || entrance.send(reply, port, address, () => {}));
    // Kept even while the path is cut, so a sender leaves from the same port afterwards. A TURN
    // server ties an allocation to that address.
    exits.set(port, exit);
    if (!path.isCut) exit.send(packet, target, "127.0.0.1", () => {});
  });
  return path;
}

/** Runs in the page: its connections may use nothing but TURN, and look for that at this port. */
function onlyThroughTurn(port: number): void {
  // With port 6000, `turn:host:5000?transport=udp` becomes `turn:host:6000?transport=udp`. A URL
  // without a `?` after its port stays as it is.
  const restricted = (configuration: RTCConfiguration = {}): RTCConfiguration => ({
    ...configuration,
    iceTransportPolicy: "relay",
    iceServers: (configuration.iceServers ?? []).map((server) => ({
      ...server,
      urls: `${server.urls}`.replace(/:\d+\?/, `:${port}?`),
    })),
  });
  window.RTCPeerConnection = class extends RTCPeerConnection {
    constructor(configuration?: RTCConfiguration) {
      super(restricted(configuration));
    }

    /**
     * A later configuration would otherwise lift the restriction from a running connection.
     */
    override setConfiguration(configuration?: RTCConfiguration): void {
      super.setConfiguration(restricted(configuration));
    }
  };
}

test("two browsers that may use only the relay's TURN server hear each other, and again after the path was cut", async () => {
  const { ada, bea } = await twoWindows();
  const [stun] = await inWindow(ada.page, ({ calls }) => calls.iceServers.callIceServers());
  // The third part of a URL like `stun:host:5000` is the port.
  const path = await pathTo(Number(`${stun?.urls}`.split(":")[2]));
  for (const { page } of [ada, bea]) await page.evaluate(onlyThroughTurn, path.port);
  const heard = () => Promise.all([hears(ada.page, bea.pitch), hears(bea.page, ada.pitch)]);
  const isReconnecting = () => inWindow(ada.page, ({ calls }) => calls.engine.current?.reconnecting);

  await inWindow(ada.page, ({ calls }, peer) => calls.engine.startCall(peer), bea.account);
  await reaches(bea.page, "incoming");
  await inWindow(bea.page, ({ calls }) => calls.engine.accept());
  await soon(heard).toEqual([true, true]);

  path.isCut = true;
  // Waits until the break is noticed, or the checks below could pass without any reconnecting.
  await soon(isReconnecting).toBe(true);
  path.isCut = false;
  await soon(isReconnecting).toBe(false);
  await soon(heard).toEqual([true, true]);
}, 180_000);
