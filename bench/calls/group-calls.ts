/*
 * Measures how long a third person takes to join a group's call until both others are heard,
 * against two bare connections between the same windows. The first person makes the group and
 * starts the call, the second joins and both stay in it, while the third joins, is timed and
 * leaves, 20 times. Typing is measured before the third joins and once during the call. Functions
 * given to evaluate run in the pages, where the bare connections are kept on window from one step
 * to the next.
 */
import type { Browser, Page } from "playwright-core";
import type { Program } from "#app/program.ts";
import { hearsAll, probeCalls } from "#test/calls/call-probe.ts";
import { median, report } from "../report.ts";
import { Person } from "../start.ts";
import { chatId, homeOf, type } from "../window/conversation.ts";
import { heapOf } from "./calls.ts";

const joins = 20;
/**
 * One tone in hertz for each person, which also sets their number. They must differ, since the
 * joiner tells the first two apart by them.
 */
const pitches = [440, 880, 1320];
/**
 * Two frames at 60 a second, 33.3 ms.
 */
const twoFrames = 2000 / 60;

/**
 * Joining two others, until both are heard, takes at most 2 s more than two bare connections to their windows. In that call
 * 95 of 100 keys in a chat show within two frames. After 20 calls no connection is open, and the heap has grown by 30 MB at most.
 */
export async function benchGroupCalls(relay: string, browser: Browser): Promise<void> {
  const people = [];
  for (const _ of pitches) people.push(await Person.join(relay, browser, { messages: 100, chats: 1 }));
  const pages = [];
  for (const [at, person] of people.entries()) {
    const page = await homeOf(person);
    await probeCalls(page, pitches[at] ?? 0);
    pages.push(page);
  }
  const [first, second, joiner] = pages as [Page, Page, Page];
  const gid = await first.evaluate(
    makeGroup,
    people.slice(1).map(({ account }) => account),
  );
  await first.evaluate(enter, gid);
  await second.evaluate(enter, gid);

  const heard = pitches.slice(0, 2);
  await joiner.getByTestId(`chat-${chatId}`).click();
  const calm = await type(joiner);
  const times: number[] = [];
  let heapAfterFirst = 0;
  for (let round = 0; round < joins; round++) {
    const began = performance.now();
    await joiner.evaluate(enter, gid);
    await untilHeard(joiner, heard);
    times.push(performance.now() - began);
    // Typed after the time is noted and before leaving, so the keys meet a running call but don't
    // lengthen its figure.
    if (round === 0) {
      const busy = await type(joiner);
      const inTime = (keys: number[]) => keys.filter((ms) => ms <= twoFrames).length;
      console.log(
        `within two frames: ${inTime(busy)} of ${busy.length} keys, and ${inTime(calm)} without a call`,
      );
    }
    await joiner.evaluate(leave);
    if (round === 0) heapAfterFirst = await heapOf(joiner);
  }
  const grown = ((await heapOf(joiner)) - heapAfterFirst) / 1e6;
  const open = await joiner.evaluate(openConnections);
  console.log(
    `after ${joins} group calls: ${open} open connections, ${grown.toFixed(1)} MB more heap than after the first`,
  );

  const bare: number[] = [];
  while (bare.length < 7) {
    const began = performance.now();
    await Promise.all([first, second].map((page) => connectBare(joiner, page)));
    await untilHeard(joiner, heard);
    bare.push(performance.now() - began);
    await Promise.all(pages.map((page) => page.evaluate(closeBare)));
  }
  report("until both others are heard", ["joining a group's call", median(times)], ["bare", median(bare)]);
  await Promise.all(people.map(({ velmura }) => velmura.stop()));
}

async function untilHeard(page: Page, heard: readonly number[]): Promise<void> {
  while (!(await hearsAll(page, ...heard))) await page.waitForTimeout(5);
}

async function connectBare(joiner: Page, other: Page): Promise<void> {
  // The name links the two ends, each kept in its own page's map. The joiner makes two at once, so
  // they need different ones.
  const name = `${Math.random()}`;
  const offer = await other.evaluate(describe, { name });
  const answer = await joiner.evaluate(describe, { name, remote: offer });
  await other.evaluate(describe, { name, remote: answer });
}

declare global {
  interface Window {
    bare?: Map<string, RTCPeerConnection>;
  }
}

interface Described {
  name: string;
  remote?: RTCSessionDescriptionInit | undefined;
}

/** Runs in the page, as all below do: makes the offer, the answer to one, or applies the answer. */
async function describe({ name, remote }: Described): Promise<RTCSessionDescriptionInit | undefined> {
  window.bare ??= new Map();
  const bare = window.bare;
  const known = bare.get(name);
  // Must come before a new connection is made: a known name with a description means that the
  // answer has come back. For a new name, the rest makes an offer without a remote description and
  // an answer with one.
  if (known && remote) return void (await known.setRemoteDescription(remote));
  const connection = new RTCPeerConnection();
  bare.set(name, connection);
  connection.ontrack = ({ track }) => {
    const player = Object.assign(new Audio(), { autoplay: true, srcObject: new MediaStream([track]) });
    // Calling close fires no event on the connection itself, so closeBare sends this one by hand
    // to let the player go.
    connection.addEventListener("end", () => Object.assign(player, { srcObject: null }));
  };
  const [microphone] = (await navigator.mediaDevices.getUserMedia({ audio: true })).getTracks();
  if (microphone) connection.addTrack(microphone);
  if (remote) await connection.setRemoteDescription(remote);
  await connection.setLocalDescription();
  // Waiting for all candidates puts them into the description, so one text each way is enough and
  // none need be passed on later.
  while (connection.iceGatheringState !== "complete")
    await new Promise((done) => connection.addEventListener("icegatheringstatechange", done, { once: true }));
  return connection.localDescription?.toJSON();
}

function closeBare(): void {
  for (const connection of window.bare?.values() ?? []) {
    // Stopping the senders' tracks frees the microphone, which closing the connection alone
    // doesn't do.
    for (const { track } of connection.getSenders()) track?.stop();
    connection.close();
    connection.dispatchEvent(new Event("end"));
  }
  window.bare?.clear();
}

async function makeGroup(others: string[]): Promise<string> {
  const { app } = window.velmura as Program;
  await app.until(() => app.connection.channelJoined);
  return (await app.groups.admin.createGroup("Sailors", others))?.group?.id ?? "";
}

/** Starts the group's call, or joins it. */
async function enter(gid: string): Promise<void> {
  const { app } = window.velmura as Program;
  await app.until(() => app.groups.groupConvo(gid) !== undefined);
  const { group } = app.calls;
  // The creator starts the call. Anyone else waits until its info has reached this page, or there
  // would be nothing to join.
  if (app.groups.groupConvo(gid)?.group?.createdBy === app.relayAccountId) await group.start(gid);
  else {
    await app.until(() => group.infoFor(gid) !== undefined);
    await group.join(gid);
  }
}

function leave(): Promise<void> {
  return (window.velmura as Program).app.calls.group.leave();
}

function openConnections(): number {
  // The connections are held weakly, so one that was collected counts as closed, and the list
  // itself keeps none of them in memory.
  const isOpen = (one: WeakRef<RTCPeerConnection>) => (one.deref()?.connectionState ?? "closed") !== "closed";
  return window.probe.connections.filter(isOpen).length;
}
