/*
 * Plays and checks sounds, each with an audio element of its own. withAddress finds where the
 * sound is, and withPlayer makes the element and waits until something settles it: the end of the
 * sound for play, enough loaded data for check. Once that wait is over, the element is unloaded
 * and a temporary address is revoked.
 */
import type { ComputerSounds } from "../bridge/surface.ts";
import { PlatformError, type Speaker } from "../platform.ts";

/**
 * The keys are the paths as written here, so withAddress has to build the same prefix to find an
 * asset.
 */
const assets = import.meta.glob<string>("../../../assets/audio/*.wav", {
  eager: true,
  query: "?url",
  import: "default",
});

/** Notices wait for this. */
const longestCheck = 1500;

type Sound = Parameters<Speaker["play"]>[0];

export function pageSpeaker(computer: ComputerSounds): Speaker {
  /** Gives `use` an address of this sound, which is good for as long as that takes. */
  async function withAddress(sound: Sound, use: (address: string) => Promise<void>): Promise<void> {
    if ("asset" in sound) return use(assets[`../../../assets/${sound.asset}`] ?? "");
    if ("address" in sound) return use(sound.address);
    const bytes = await computer.read(sound.own, sound.use);
    if (!bytes) throw new PlatformError("missing", "the computer has no such sound");
    const address = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>]));
    // Revoked only when the use is over, whether it succeeded or failed; a looping sound keeps its
    // address until then.
    return use(address).finally(() => URL.revokeObjectURL(address));
  }

  return {
    get allowed() {
      // Browsers may refuse to play sound before the user has done something on the page.
      return navigator.userActivation.hasBeenActive;
    },

    play: (sound, { loop = false, signal } = {}) =>
      withAddress(sound, (address) =>
        withPlayer(address, signal, (audio, settle) => {
          // A looping sound never sends "ended", so it goes on until the signal aborts or an error
          // comes.
          audio.loop = loop;
          audio.addEventListener("ended", settle.done);
          audio.play().catch(settle.fail);
        }),
      ),

    async check(sound) {
      const late = AbortSignal.timeout(longestCheck);
      // Reading the sound from the computer takes no signal, so the limit needs a promise of its
      // own to end the race.
      const isLate = new Promise<void>((resolve) => late.addEventListener("abort", () => resolve()));
      const loaded = withAddress(sound, (address) =>
        withPlayer(address, late, (audio, settle) => {
          audio.preload = "auto";
          audio.addEventListener("canplay", settle.done);
        }),
      );
      await Promise.race([loaded, isLate]);
      // An abort makes withPlayer resolve, not reject, so the end of the race alone doesn't prove
      // that the sound has loaded.
      if (late.aborted) throw new PlatformError("timeout", "the sound doesn't load");
    },

    own: (use) => computer.list(use),
  };
}

interface Settle {
  done(): void;
  fail(error: { name?: string; message?: string }): void;
}

async function withPlayer(
  address: string,
  signal: AbortSignal | undefined,
  use: (audio: HTMLAudioElement, settle: Settle) => void,
): Promise<void> {
  if (signal?.aborted) return;
  const audio = new Audio(address);
  const over = new AbortController();
  try {
    await new Promise<void>((resolve, reject) => {
      const until = { signal: over.signal };
      // A MediaError has no name, so whatever the element itself reports counts as "damaged".
      const fail: Settle["fail"] = ({ name, message }) =>
        reject(new PlatformError(name === "NotAllowedError" ? "refused" : "damaged", message ?? ""));
      signal?.addEventListener("abort", () => resolve(), until);
      audio.addEventListener("error", () => fail(audio.error ?? {}), until);
      use(audio, { done: resolve, fail });
    });
  } finally {
    // Takes the listener off the caller's signal, which may outlive this sound.
    over.abort();
    // Unloaded, or the keyboard's media keys could start it again.
    audio.removeAttribute("src");
    audio.load();
  }
}
