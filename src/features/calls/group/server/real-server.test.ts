import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { atHome, inWindow } from "#test/at-home.ts";
import { hears, probeCalls } from "#test/call-probe.ts";
import { emptyFolder } from "#test/folder.ts";
import { startRelay } from "#test/relay.ts";

const room = "0123456789abcdef0123456789abcdef";

/** Enters the room with this key, if any, and publishes the microphone. */
function enter(page: Page, key?: number): Promise<string> {
  return inWindow(
    page,
    async ({ relay, program }, [room, key]) => {
      const { mint, ticket, url } = (await relay.callTicket()) as Record<string, string>;
      const { token } = (await relay.callMint(mint ?? "", ticket ?? "", room)) as { token: string };
      const nothing = () => {};
      const events = {
        onPeerIn: nothing,
        onPeerOut: nothing,
        onTrack: nothing,
        onTrackGone: nothing,
        onLost: nothing,
      };
      const link = await program.platform.rtc.openServerLink({ url: url ?? "", token }, events);
      if (key) await link.setKey(new Uint8Array(32).fill(key), 1);
      return link.publishMic(false).then(
        () => "published",
        (error) => String(error),
      );
    },
    [room, key] as const,
  );
}

test("members of a room hear each other, and a guest without the key hears nothing", async () => {
  const relay = await startRelay({ folder: await emptyFolder(), callServer: { from: 2, port: 0 } });
  const { dialler } = relay.callServer;
  const join = async (pitch: number) => {
    const { page } = await atHome(undefined, relay, { dialler });
    await probeCalls(page, pitch);
    return page;
  };
  const [ada, bea] = await Promise.all([join(440), join(880)]);
  expect(await Promise.all([enter(ada, 7), enter(bea, 7)])).toEqual(["published", "published"]);
  await expect.poll(() => hears(ada, 880), { timeout: 30_000 }).toBe(true);
  await expect.poll(() => hears(bea, 440), { timeout: 30_000 }).toBe(true);

  expect(await enter(bea)).toBe("NotSealed: NotSealed(mic)");
  const received = (figure: string) =>
    bea.evaluate(async (figure) => {
      const reports = [...((await window.probe.connections.at(-1)?.deref()?.getStats())?.values() ?? [])];
      return reports.find(({ type, kind }) => type === "inbound-rtp" && kind === "audio")?.[figure] ?? 0;
    }, figure);
  await expect.poll(() => received("packetsReceived"), { timeout: 30_000 }).toBeGreaterThan(20);
  expect(await received("totalAudioEnergy")).toBe(0);
}, 120_000);
