import type { Page } from "playwright-core";
import { expect } from "vitest";
import { inWindow } from "../at-home.ts";

/** Which of these hums are in a recording, of its newest first, between two moments in seconds. */
export function humsIn(
  page: Page,
  index: number,
  hums: readonly number[],
  [from, to]: readonly [number, number] = [0, 1e9],
): Promise<number[]> {
  return inWindow(
    page,
    async ({ calls: { recordings }, program, storage }, { from, hums, index, to }) => {
      const path = await recordings.plainCopy(recordings.names[index] ?? "");
      if (!path) throw new Error("there is no such recording");
      const bytes = await program.platform.files.read(path);
      await storage.disposeTmp(path);
      const context = new OfflineAudioContext(1, 1, 48_000);
      const sound = await context.decodeAudioData(new Uint8Array(bytes).buffer);
      const samples = sound.getChannelData(0).subarray(from * 48_000, to * 48_000);
      // How much of one pitch there is in half a second (Goertzel). Over longer times, small gaps would hide it.
      const levelAt = (start: number, hertz: number) => {
        const turn = 2 * Math.cos((2 * Math.PI * hertz) / 48_000);
        let last = 0;
        let before = 0;
        for (const sample of samples.subarray(start, start + 24_000))
          [last, before] = [sample + turn * last - before, last];
        return Math.sqrt(Math.max(0, last ** 2 + before ** 2 - turn * last * before)) / 12_000;
      };
      const starts = Array.from({ length: Math.floor(samples.length / 24_000) }, (_, at) => at * 24_000);
      const levelOf = (hertz: number) =>
        starts.reduce((sum, start) => sum + levelAt(start, hertz), 0) / starts.length;
      return hums.filter((hertz) => levelOf(hertz) > 0.05);
    },
    { from, hums, index, to },
  );
}

/** Waits until the window has logged this. What a recording shows can't be seen before its end. */
export async function logged(page: Page, action: string): Promise<void> {
  const actions = () =>
    inWindow(page, async ({ program }) =>
      (await program.platform.eventLog.events()).map((event) => event.action),
    );
  await expect.poll(actions, { timeout: 60_000 }).toContain(action);
}
