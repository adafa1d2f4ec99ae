/*
 * Tests Player without a browser's media: Sound fires the events that Player waits for, and each
 * test attaches one, drives the player and looks at the outcome. All players of a test share one
 * app, and so one playback slot.
 */
import { expect, test } from "vitest";
import { PlatformError } from "#platform/platform.ts";
import { phones } from "#test/phone.ts";
import { diskIsFull } from "#ui/attempt.ts";
import { Player } from "./player.ts";

/** As much of an `<audio>` as a player needs. It is loaded as soon as it has an address. */
class Sound extends EventTarget {
  paused = true;
  currentTime = 0;
  duration = 9;
  /**
   * With no ranges, Player reports 0 as buffered and never calls `end`, which this class lacks.
   */
  readonly buffered = { length: 0 };
  set src(_: string) {
    queueMicrotask(() => this.dispatchEvent(new Event("loadedmetadata")));
  }
  async play() {
    this.paused = false;
    this.dispatchEvent(new Event("play"));
  }
  pause() {
    this.paused = true;
    this.dispatchEvent(new Event("pause"));
  }
}

test("what was asked for last sounds, and not what takes longer to load", async () => {
  const [{ app }] = await phones(1);
  const start = (address: Promise<string>) => {
    const player = new Player(app, { kind: "voice", source: { open: () => address } });
    const sound = new Sound();
    player.attach(sound as unknown as HTMLMediaElement);
    return { sound, done: player.play() };
  };
  let loaded = (_: string) => {};
  const slow = new Promise<string>((resolve) => {
    loaded = resolve;
  });
  // The order matters: the second start takes the slot and pauses the first, which is still
  // waiting for its address.
  const long = start(slow);
  const short = start(Promise.resolve("short"));
  await short.done;
  loaded("long");
  // It loads and resolves true, but doesn't play, as the slot belongs to the other one.
  await long.done;
  expect([long.sound.paused, short.sound.paused]).toEqual([true, false]);
});

test("a looping video has ended when it starts over, and not when the user goes back", async () => {
  const [{ app }] = await phones(1);
  let ends = 0;
  const source = { open: async () => "clip" };
  const player = new Player(app, { kind: "video", loop: true, onEnded: () => void ends++, source });
  const video = new Sound();
  player.attach(video as unknown as HTMLMediaElement);
  await player.play();
  const goTo = (seconds: number) => {
    video.currentTime = seconds;
    video.dispatchEvent(new Event("timeupdate"));
    return ends;
  };
  // 7 is past half of 9 but short of 8.65, where a loop counts as over. Seeking stores 0.9 before
  // the next reading, so that step back isn't a wrap. The later jump from 7 to 0 is one.
  goTo(7);
  await player.seekTo(0.1);
  expect([goTo(2), goTo(7), goTo(0)]).toEqual([0, 0, 1]);
});

test("a full disk is told of when the user wants to play something, and not when only its length is wanted", async () => {
  const [{ app }] = await phones(1);
  const open = () => Promise.reject(new PlatformError("full", "ENOSPC"));
  const player = new Player(app, { kind: "call", source: { open } });
  player.attach(new Sound() as unknown as HTMLMediaElement);
  // A failed load is let go, so play() opens the source again, and only play() shows the message.
  expect([await player.load(), app.snacks.shown]).toEqual([false, undefined]);
  expect([await player.play(), app.snacks.shown?.message]).toEqual([false, diskIsFull]);
});
