import { PlatformError, type Speaker } from "../platform.ts";

const assets = import.meta.glob<string>("../../../assets/audio/*.wav", {
  eager: true,
  query: "?url",
  import: "default",
});

export const pageSpeaker: Speaker = {
  get allowed() {
    return navigator.userActivation.hasBeenActive;
  },

  play: (sound, { loop = false, signal } = {}) =>
    withPlayer(sound, signal, (audio, settle) => {
      audio.loop = loop;
      audio.addEventListener("ended", settle.done);
      audio.play().catch(settle.fail);
    }),

  check: (sound) =>
    withPlayer(sound, undefined, (audio, settle) => {
      audio.preload = "auto";
      audio.addEventListener("canplay", settle.done);
    }),
};

interface Settle {
  done(): void;
  fail(error: { name?: string; message?: string }): void;
}

async function withPlayer(
  sound: Parameters<Speaker["play"]>[0],
  signal: AbortSignal | undefined,
  use: (audio: HTMLAudioElement, settle: Settle) => void,
): Promise<void> {
  if (signal?.aborted) return;
  const audio = new Audio("asset" in sound ? assets[`../../../assets/${sound.asset}`] : sound.address);
  const over = new AbortController();
  try {
    await new Promise<void>((resolve, reject) => {
      const until = { signal: over.signal };
      const fail: Settle["fail"] = ({ name, message }) =>
        reject(new PlatformError(name === "NotAllowedError" ? "refused" : "damaged", message ?? ""));
      signal?.addEventListener("abort", () => resolve(), until);
      audio.addEventListener("error", () => fail(audio.error ?? {}), until);
      use(audio, { done: resolve, fail });
    });
  } finally {
    over.abort();
    // Unloaded, or the keyboard's media keys could start it again.
    audio.removeAttribute("src");
    audio.load();
  }
}
