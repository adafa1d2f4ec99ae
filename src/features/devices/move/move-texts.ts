import type { AppState } from "#core/hall.ts";
import type { Words } from "#ui/language/lang.ts";
import { doneWithLosses, transferLine } from "../transfer/transfer-texts.ts";
import type { Move } from "./move.ts";

/** How far the chats are. */
export function chatsLine({ linking: { move, transfer } }: AppState): Words {
  const { isOld, lacksSome, other } = move.current ?? {};
  if (!move.missing.includes("chats")) {
    if (lacksSome) return doneWithLosses;
    return isOld ? "They are on your new device." : "They are here.";
  }
  const { engine } = transfer;
  const isMoving = engine?.isRunning && engine.phase !== "waiting";
  // A lock stops it too, and it goes on after that.
  const hasFailed = engine?.phase === "failed" && !engine.isStopped;
  if (engine && (isMoving || hasFailed)) return transferLine(engine);
  if (!isOld) return "Open Velmura on your old device, and unlock it. They come by themselves.";
  return other === undefined
    ? "Waiting for your new device…"
    : "Open Velmura on your new device, and unlock it. They go there by themselves.";
}

/** Where the words come from. They never travel: whoever had got the user to scan a false code would have them. */
export function wordsLine({ current, missing }: Move): Words {
  if (!missing.includes("words"))
    return current?.isOld ? "Your new device keeps them." : "This device keeps them.";
  return current?.isOld
    ? "They don’t travel. Look at them here, and type them on your new device."
    : "They don’t travel. On your old device, tap “Show my 12 words”, and type them here. Without them, this device makes no backups, and your friends lose it once your old device is gone.";
}

const unfinished = "Your move isn’t finished";

const newsOfOld = {
  chats: {
    title: unfinished,
    body: "Your chats aren’t all on your new device yet. Keep this one until they are.",
  },
  words: {
    title: unfinished,
    body: "Your new device doesn’t keep your 12 words yet. Keep this one until it does.",
  },
  nothing: {
    title: "Your new device is ready",
    body: "You can remove your account from this one now, and give it away.",
  },
};

const newsOfNew = {
  chats: {
    title: unfinished,
    body: "Your chats aren’t all here yet. Keep your old device until they are.",
  },
  words: {
    title: unfinished,
    body: "This device doesn’t keep your 12 words yet. Keep your old one until it does.",
  },
  nothing: undefined,
};

/** For the list of chats, for as long as there is something left to do. */
export function moveNews({ current, missing: [next] }: Move) {
  return current && (current.isOld ? newsOfOld : newsOfNew)[next ?? "nothing"];
}
