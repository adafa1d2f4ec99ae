import type { NoticeSound } from "#platform/platform.ts";

/** The tunes that come with the application, by their ids, in the order in which they are offered. */
export const tunes: ReadonlyMap<string, string> = new Map([
  ["velmura", "Velmu Tune"],
  ["pulse", "Pulse"],
  ["chime", "Chime"],
  ["rise", "Rise"],
  ["ripple", "Ripple"],
]);

const isPack = (choice: string) => tunes.has(choice);
const isSystem = (choice: string) => choice.startsWith("sys:");
const isFile = (choice: string) => choice.startsWith("file:");
const system = (id: string, label: string) => `sys:${id}|${label}`;
const file = (path: string, label: string) => `file:${path}|${label}`;

function isValid(choice: string): boolean {
  return choice === "phone" || isPack(choice) || target(choice) !== "";
}

/** The id of a system's sound, or the path of a file. Empty for any other choice. */
function target(choice: string): string {
  return /^(?:sys|file):([^|]*)/.exec(choice)?.[1] ?? "";
}

function label(choice: string, phoneLabel = "This device’s default"): string {
  if (choice === "phone") return phoneLabel;
  if (!isSystem(choice) && !isFile(choice)) return tunes.get(choice) ?? "Velmu Tune";
  return /\|(.+)/s.exec(choice)?.[1] ?? target(choice).replace(/^.*\//s, "");
}

function notifyLabel(choice: string): string {
  return choice === "velmura" ? "Velmu Buzz" : label(choice, "This device’s notification sound");
}

function packAsset(choice: string): string {
  return isPack(choice) && choice !== "velmura" ? `audio/ring_${choice}.wav` : "audio/ringtone.wav";
}

/** Whether one of the computer's own sounds is meant. */
const isOwn = (choice: string) => choice === "phone" || isSystem(choice);

function source(choice: string): NoticeSound {
  if (isOwn(choice)) return { own: target(choice) };
  return isFile(choice) ? { file: target(choice) } : { asset: packAsset(choice) };
}

/** A ringtone or a notification's sound, as it is stored: "phone", a tune's id, "sys:id|label" or "file:path|label". */
export const SoundChoice = {
  /** What "velmura" sounds like on a notice. */
  buzz: "audio/notify_buzz.wav",
  file,
  isFile,
  isOwn,
  isPack,
  isSystem,
  isValid,
  label,
  notifyLabel,
  packAsset,
  source,
  system,
  target,
};
