/*
 * Tries the channel wrapper between two connections in a real page, and then alone against a stub.
 * The first script is text because it runs in the page. The class is pasted into it as its own
 * source, so it can use nothing from its module's scope.
 */
import { expect, test } from "vitest";
import { emptyPage } from "#test/browser.ts";
import { PageChannel } from "./page-channel.ts";

/** Only a browser has data channels. */
const talk = `(async () => {
  ${PageChannel}
  // As in the browsers that can't iterate a stream.
  delete ReadableStream.prototype[Symbol.asyncIterator];
  const [here, there] = [new RTCPeerConnection(), new RTCPeerConnection()];
  here.onicecandidate = ({ candidate }) => candidate && there.addIceCandidate(candidate);
  there.onicecandidate = ({ candidate }) => candidate && here.addIceCandidate(candidate);
  const receiver = new Promise((resolve) => {
    there.ondatachannel = ({ channel }) => resolve(new PageChannel(channel));
  });
  const channel = here.createDataChannel("talk");
  const sender = new PageChannel(channel);
  await here.setLocalDescription();
  await there.setRemoteDescription(here.localDescription);
  await there.setLocalDescription();
  await here.setRemoteDescription(there.localDescription);
  const { frames } = await receiver;

  await sender.send("first");
  await sender.send(Uint8Array.of(1, 2));
  await sender.send("");
  const heard = [];
  for await (const frame of frames) {
    heard.push(typeof frame === "string" ? frame : [...frame]);
    if (heard.length === 3) await sender.close();
  }
  return heard;
})()`;

// The empty text must count as a frame too. Closing after the third ends the loop, or the script
// would never return.
test("devices hear texts and bytes in their order, until one closes", async () => {
  const page = await emptyPage();
  expect(await page.evaluate(talk)).toEqual(["first", [1, 2], ""]);
});

test("whoever waits for room goes on when the channel is closed, although the other side has vanished", async () => {
  // As a browser leaves it then: closing, for as long as the connection stands.
  const stuck = { bufferedAmount: 2 << 20, close() {}, send: () => setImmediate(() => channel.close()) };
  // The stub reports 2 MiB waiting, above the limit of 1 MiB, so `send` waits. It fires neither
  // "bufferedamountlow" nor "close", so only the wrapper's own `close` can release the sender.
  // That runs by `setImmediate`, when the waiting has begun.
  const channel = new PageChannel(Object.assign(new EventTarget(), stuck) as unknown as RTCDataChannel);
  await channel.send(new Uint8Array(1));
});
