/*
 * Measures one-to-one calls between two people in browser windows: the wait for the first sound,
 * what 30 calls leave behind, and the pictures decoded with and without frame encryption. One
 * helper runs a whole call: the caller's page places it, the callee's page accepts and listens for
 * the tone, the measurement runs, and both hang up. The functions at the end are sent into the
 * pages by evaluate, so they can use only their arguments and the page's globals.
 */
import type { Browser, Page } from "playwright-core";
import type { Program } from "#app/program.ts";
import { framesDecoded, liveTracks, probeCalls } from "#test/calls/call-probe.ts";
import { median, report } from "../report.ts";
import { Person } from "../start.ts";
import { homeOf } from "../window/conversation.ts";

const calls = 30;
/**
 * The tone in hertz that both windows are probed with. A sound within 30 of it, from 410 to 470,
 * counts as heard.
 */
const pitch = 440;

/**
 * From Accept to the first sound, at most 1 s more than two bare connections take. With frame encryption, at least 0.9 of
 * the pictures. After 30 calls no open track, and at most 20 MB more on the heap than after the first.
 */
export async function benchCalls(relay: string, browser: Browser): Promise<void> {
  const join = () => Person.join(relay, browser, { messages: 100, chats: 1 });
  const people = [await join(), await join()] as const;
  const caller = await windowOf(people[0], people[1]);
  const callee = await windowOf(people[1], people[0]);
  const talk = async <Result>(video: boolean, during: (acceptMs: number) => Promise<Result>) => {
    await caller.evaluate(place, [people[1].account, video] as const);
    const result = await during(await callee.evaluate(acceptAndListen, pitch));
    await Promise.all([caller, callee].map((page) => page.evaluate(hangUp)));
    return result;
  };

  const accepts = [await talk(false, async (ms) => ms)];
  // Taken after the first call, so what the app loads once isn't counted as growth.
  const heapAfterFirst = await heapOf(callee);
  while (accepts.length < calls) accepts.push(await talk(false, async (ms) => ms));
  const grown = ((await heapOf(callee)) - heapAfterFirst) / 1e6;
  const open = (await liveTracks(caller)) + (await liveTracks(callee));
  console.log(
    `after ${calls} calls: ${open} open tracks, ${grown.toFixed(1)} MB more heap than after the first`,
  );

  const bare: number[] = [];
  while (bare.length < 7) bare.push(await callee.evaluate(connectBare, pitch));
  report("until the first sound", ["from Accept", median(accepts)], ["two bare connections", median(bare)]);

  const frames = { encrypted: 0, plain: 0 };
  // This order evens out a steady drift: places 1 and 4 weigh as much as 2 and 3. Each way adds up
  // two stretches of five seconds.
  for (const how of ["encrypted", "plain", "plain", "encrypted"] as const)
    frames[how] += await talk(true, async () => {
      // Both ends are switched, and the two seconds after that let the pictures settle before the
      // count begins.
      if (how === "plain") await Promise.all([caller, callee].map((page) => page.evaluate(stopEncrypting)));
      await callee.waitForTimeout(2000);
      const before = await framesDecoded(callee);
      await callee.waitForTimeout(5000);
      return (await framesDecoded(callee)) - before;
    });
  const share = (frames.encrypted / frames.plain).toFixed(2);
  console.log(
    `pictures decoded: ${share} times (${frames.encrypted} with frame encryption, ${frames.plain} without)`,
  );
  await Promise.all(people.map(({ velmura }) => velmura.stop()));
}

async function windowOf(person: Person, friend: Person): Promise<Page> {
  const page = await homeOf(person);
  await probeCalls(page, pitch);
  await page.evaluate(async (account) => {
    const { app } = window.velmura as Program;
    await app.until(() => app.connection.channelJoined);
    await app.contacts.addContact("", "", account);
  }, friend.account);
  return page;
}

export async function heapOf(page: Page): Promise<number> {
  const browser = await page.context().newCDPSession(page);
  // Garbage is collected first, so that the number shows what is still held, not what waits to be
  // cleared.
  await browser.send("HeapProfiler.collectGarbage");
  return (await browser.send("Runtime.getHeapUsage")).usedSize;
}

/** Runs in the page, as all below do. */
function place([peer, video]: readonly [string, boolean]): Promise<void> {
  return (window.velmura as Program).app.calls.engine.startCall(peer, video);
}

async function acceptAndListen(hertz: number): Promise<number> {
  const { app } = window.velmura as Program;
  await app.until(() => app.calls.engine.phase === "incoming");
  // Nobody answers sooner than this, and by then the caller's candidates are here.
  await app.clock.sleep(500);
  const began = performance.now();
  await app.calls.engine.accept();
  while (Math.abs(window.probe.pitch() - hertz) > 30) await app.clock.sleep(5);
  return performance.now() - began;
}

/** The second time closes the end screen, where there is one. */
async function hangUp(): Promise<void> {
  const { engine } = (window.velmura as Program).app.calls;
  // Does nothing when the other side's hanging up has already brought this one to idle.
  while (engine.phase !== "idle") await engine.hangUp();
}

function stopEncrypting(): void {
  const { engine } = (window.velmura as Program).app.calls;
  // Hands the engine a control message as if it came from the peer, with the running call's id. So
  // it has to run during a call, and on both pages.
  engine.handleCtl(engine.current?.peer ?? "", { kind: "mk_off", callId: engine.current?.callId });
}

async function connectBare(hertz: number): Promise<number> {
  const began = performance.now();
  const one = new RTCPeerConnection();
  const other = new RTCPeerConnection();
  const player = new Audio();
  // Both ends live in this page, so candidates go straight across. The null that ends the
  // gathering is left out.
  one.onicecandidate = ({ candidate }) => candidate && other.addIceCandidate(candidate);
  other.onicecandidate = ({ candidate }) => candidate && one.addIceCandidate(candidate);
  other.ontrack = ({ track }) =>
    Object.assign(player, { autoplay: true, srcObject: new MediaStream([track]) });
  const tracks = (await navigator.mediaDevices.getUserMedia({ audio: true })).getTracks();
  for (const track of tracks) one.addTrack(track);
  // First the offer goes from one to the other, then the answer back. Without an argument
  // setLocalDescription makes whichever is due, so the order can't be turned round.
  for (const [from, to] of [
    [one, other],
    [other, one],
  ] as const) {
    await from.setLocalDescription();
    if (from.localDescription) await to.setRemoteDescription(from.localDescription);
  }
  while (Math.abs(window.probe.pitch() - hertz) > 30) await (window.velmura as Program).app.clock.sleep(5);
  const took = performance.now() - began;
  for (const track of tracks) track.stop();
  for (const connection of [one, other]) connection.close();
  player.srcObject = null;
  return took;
}
