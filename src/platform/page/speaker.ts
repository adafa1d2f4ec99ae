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

  async play(sound, { loop = false, signal } = {}) {
    if (signal?.aborted) return;
    const audio = new Audio("asset" in sound ? assets[`../../../assets/${sound.asset}`] : sound.address);
    audio.loop = loop;
    const over = new AbortController();
    try {
      await new Promise<void>((resolve, reject) => {
        const until = { signal: over.signal };
        const fail = ({ name, message }: { name?: string; message?: string }) =>
          reject(new PlatformError(name === "NotAllowedError" ? "refused" : "damaged", message ?? ""));
        signal?.addEventListener("abort", () => resolve(), until);
        audio.addEventListener("ended", () => resolve(), until);
        audio.addEventListener("error", () => fail(audio.error ?? {}), until);
        audio.play().catch(fail);
      });
    } finally {
      over.abort();
      // Unloaded, or the keyboard's media keys could start it again.
      audio.removeAttribute("src");
      audio.load();
    }
  },
};
