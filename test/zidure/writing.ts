import type { Microphone, Pictures, Videos } from "#platform/platform.ts";
import { sample } from "../samples.ts";

/** For posts that are written without a window: a machine that makes a picture, a clip and a voice note of anything. */
export function writingParts() {
  const pictures: Partial<Pictures> = {
    scaled: async () => ({ bytes: sample("from-camera.jpg"), width: 2, height: 2 }),
  };
  const microphone: Microphone = {
    record: async () => ({ level: -25, cancel() {}, pause() {}, stop: async () => sample("note.m4a") }),
  };
  const videos: Partial<Videos> = {
    measure: async () => ({ durationMs: 60_400, width: 2, height: 2 }),
    poster: async () => sample("from-camera.jpg"),
    smaller: async () => sample("clip.mp4"),
  };
  return { microphone, pictures: pictures as Pictures, videos: videos as Videos };
}
