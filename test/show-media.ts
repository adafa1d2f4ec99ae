import type { Page } from "playwright-core";
import type { PictureOptions } from "#features/media/sending/sending.ts";
import type { Message } from "#records/message.ts";
import type { Friend } from "./at-home.ts";
import { sample } from "./samples.ts";

type Item = PictureOptions & { bytes?: Uint8Array };

/** What a friend sends to a window: the samples, unless other bytes are given. Each gives the friend's own message. */
export function mediaFrom({ app, chat }: Friend) {
  const { sending } = app.media;
  const scratch = async (bytes: Uint8Array) => {
    const path = await app.storage.newScratchFile("clip.mp4");
    await app.program.platform.files.write(path, bytes);
    return path;
  };
  const sent = (message: Message | undefined) => {
    if (!message) throw new Error(`not sent: ${sending.sendNotice}`);
    return message;
  };
  return {
    photo: async ({ bytes = sample("photo.jpg"), ...options }: Item = {}) =>
      sent(await sending.sendImage(chat, bytes, "image/jpeg", "photo.jpg", { perms: "armed", ...options })),
    video: async ({ bytes = sample("clip.mp4"), ...options }: Item = {}) =>
      sent(await sending.sendVideo(chat, await scratch(bytes), options)),
    voice: async (bytes = sample("note.m4a")) => sent(await sending.sendVoiceBytes(chat, bytes)),
  };
}

/** How many of the window's players sound. */
export function sounding(page: Page): Promise<number> {
  return page
    .locator("audio, video")
    .evaluateAll((all: HTMLMediaElement[]) => all.filter(({ paused }) => !paused).length);
}
