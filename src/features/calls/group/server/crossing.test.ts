import { expect, test } from "vitest";
import type { AppState } from "#core/hall.ts";
import type { CallServerJoin } from "#platform/server-link.ts";
import { inWindow } from "#test/at-home.ts";
import { heard } from "#test/calls/call-probe.ts";
import { callProcesses } from "#test/calls/call-processes.ts";
import { threeWindows } from "#test/calls/call-windows.ts";
import { callServerRoomFor } from "./server-join.ts";

/** Comes into a room of the call server with a good token, but without the key of those who are there. */
async function comeWithoutKey({ program, relay }: AppState, room: string) {
  const nothing = () => {};
  const cuts: boolean[] = [];
  const events = {
    onPeerIn: nothing,
    onPeerOut: nothing,
    onTrack: nothing,
    onTrackGone: nothing,
    onCut: (isCut: boolean) => cuts.push(isCut),
    onLost: nothing,
  };
  const join = (await relay.callServerJoin(room)) as unknown as CallServerJoin;
  const link = await program.platform.rtc.openServerLink(join, events);
  const { microphone } = await program.platform.rtc.capture({ microphone: { noiseSuppression: true } });
  if (!microphone) throw new Error("there is no microphone");
  const published = await link.publishMic(microphone, false).then(
    () => "published",
    (error) => String(error),
  );
  const reports = [...((await window.probe.connections.at(-1)?.deref()?.getStats())?.values() ?? [])];
  const sound = reports.filter(({ type, kind }) => type === "inbound-rtp" && kind === "audio");
  await link.close();
  microphone.stop();
  return {
    published,
    cuts,
    packets: sound.reduce((sum, { packetsReceived = 0 }) => sum + packetsReceived, 0),
    energy: sound.reduce((sum, { totalAudioEnergy = 0 }) => sum + totalAudioEnergy, 0),
  };
}

test("a call moves to the server and back without anybody dropping out, and opens to nobody without its key", {
  timeout: 240_000,
}, async () => {
  const log: string[] = [];
  const { ada, bea, cleo, gid, relay } = await threeWindows(undefined, {
    callServer: { from: 3, port: 0 },
    log: (what, error) => log.push(`${what}: ${error}`),
  });
  const members = [ada, bea, cleo];
  const hums = members.map(({ pitch }) => pitch);
  type Member = (typeof members)[number];
  const hearEachOther = async (...present: Member[]) => {
    for (const { page, pitch } of present) {
      const others = present.map((other) => other.pitch).filter((other) => other !== pitch);
      await expect.poll(() => heard(page, hums), { timeout: 60_000 }).toEqual(others);
    }
  };
  const onServer = ({ page }: Member) =>
    inWindow(page, ({ calls }) => [...(calls.group.current?.legs.values() ?? [])].map((leg) => leg.onServer));
  const join = ({ page }: Member) => inWindow(page, ({ calls }, gid) => calls.group.join(gid), gid);

  await inWindow(ada.page, ({ calls }, gid) => calls.group.start(gid), gid);
  for (const member of [bea, cleo]) {
    await inWindow(
      member.page,
      (app, gid) => app.until(() => app.calls.group.infoFor(gid) !== undefined),
      gid,
    );
    expect(await join(member)).toBe(true);
  }
  for (const member of members)
    await expect.poll(() => onServer(member), { timeout: 60_000 }).toEqual([true, true]);
  await hearEachOther(...members);

  const cid = (await inWindow(ada.page, ({ calls }) => calls.group.cid)) ?? "";
  const stranger = await inWindow(ada.page, comeWithoutKey, callServerRoomFor(cid));
  expect(stranger).toMatchObject({ published: "NotSealed: NotSealed(mic)", energy: 0, cuts: [] });
  expect(stranger.packets).toBeGreaterThan(20);

  await inWindow(cleo.page, ({ calls }) => calls.group.leave());
  await hearEachOther(ada, bea);
  await join(cleo);
  await hearEachOther(...members);
  for (const member of members)
    await expect.poll(() => onServer(member), { timeout: 60_000 }).toEqual([true, true]);

  // The server's process ends, as after a fault of its own.
  for (const pid of callProcesses()) process.kill(pid, "SIGKILL");
  await expect.poll(() => heard(ada.page, hums), { interval: 20 }).toEqual([]);
  await hearEachOther(...members);
  for (const member of members)
    await expect.poll(() => onServer(member), { timeout: 60_000 }).toEqual([true, true]);
  expect(log).toEqual(["call server: Error: it ended with SIGKILL"]);

  await relay.callServer.stop();
  for (const member of members)
    await expect.poll(() => onServer(member), { timeout: 60_000 }).toEqual([false, false]);
  await hearEachOther(...members);
});
