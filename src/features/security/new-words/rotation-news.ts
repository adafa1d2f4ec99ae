import { minute } from "#core/durations.ts";
import type { Lang } from "#ui/language/lang.ts";

/** What there is to say about a move of the account to new recovery words. */
export interface RotationNews {
  /** It ended on this device, and has left something to do. */
  readonly done?: RotationRemains | undefined;
  /** It ended on another own device, which has sent the new keys. */
  readonly arrived?: boolean;
  /** The passkey that was set up on this device holds the old words. */
  readonly passkeyStale?: boolean | undefined;
  /** The pieces of the old words that this device had handed out were taken back. */
  readonly trustedTaken?: boolean | undefined;
  /** Until then, this device had places for its backups. */
  readonly backupsEnded?: boolean | undefined;
  /** It ended on another own device, which has yet to send the new keys. */
  readonly outdated?: boolean;
  /** Why it was stopped. */
  readonly stopped?: string | undefined;
  readonly pending?: PendingRotation | undefined;
  /** No new one can begin before. */
  readonly lockedUntil?: number | undefined;
}

interface RotationRemains {
  /** The passkey still holds the old words. */
  readonly passkeyStale: boolean;
  /** The trusted contacts' pieces of the old words were taken back. */
  readonly trustedTaken: boolean;
  readonly webSignInOff: boolean;
}

interface PendingRotation {
  /** This device has asked for it. */
  readonly mine: boolean;
  /** The user has said that it was them. */
  readonly acked: boolean;
  readonly commitAt: number;
}

export type RotationStep =
  | "enterWords"
  | "typeWords"
  | "recoveryCode"
  | "lostDeviceCode"
  | "updatePasskey"
  | "trustedContacts"
  | "websiteSignIn"
  | "dismiss"
  | "ack"
  | "veto"
  | "cancel";

interface RotationMessage {
  title: string;
  /** Already translated, since its sentences were looked up one by one. */
  body: string;
  steps: RotationStep[];
  /** Somebody other than the user may have started the move. */
  alert?: boolean;
}

/** What a device is told that the account has left behind. */
const leftBehind =
  "Your account moved to new recovery words on another device of yours. That device sends the new keys as soon as it is online, and until then nothing new can be read here. If it is lost, enter your new 12 words here. Or, on a device that keeps them, remove this one under Linked devices, and then choose “Link it again” here.";

const lostPasskey =
  "The passkey that was set up here still holds the old words. Set one up on the device that has the new ones.";
const lostContacts =
  "Your trusted contacts held pieces of the old words; those pieces were taken back. Choose them again on the device that has the new ones.";

const noBackups =
  "The chats on this device are no longer backed up. Type your new 12 words here, and they are again. Or sync it with the device that has the words, and they are in the backups of that one.";

/** Nothing when there is no news. */
export function rotationMessage(news: RotationNews, now: number, lang: Lang): RotationMessage | undefined {
  const { done, arrived, outdated, stopped, pending, lockedUntil = 0 } = news;
  const { backupsEnded, passkeyStale, trustedTaken } = news;
  if (done) return whatRemains(done, lang);
  if (arrived)
    return {
      title: "Your account moved to new recovery words",
      body: [
        "It was done on another device of yours. This device took the new keys from it and keeps no recovery words now; the old 12 words open nothing.",
        ...(passkeyStale ? [lostPasskey] : []),
        ...(trustedTaken ? [lostContacts] : []),
        ...(backupsEnded ? [noBackups] : []),
      ]
        .map((sentence) => lang.tx(sentence))
        .join(" "),
      steps: ["typeWords", "dismiss"],
    };
  if (outdated)
    return {
      title: "This device waits for your account’s new keys",
      body: lang.tx(leftBehind),
      steps: ["enterWords"],
    };
  if (stopped)
    return {
      title: "The move to new recovery words stopped",
      body: lang.tx(stopped),
      steps: ["dismiss"],
    };
  const locked = lockedUntil > now;
  if (pending && (locked || !pending.acked)) return whileItWaits(pending, now, lang);
  if (!locked) return undefined;
  return {
    title: "Moving to new recovery words is locked",
    body: lang.tx(
      "Two requests to move your account competed, so both were stopped. It is locked for {0}. If one was not you, tap Not me on any device you do not know.",
      rotationLeft(lockedUntil, now, lang),
    ),
    steps: [],
    alert: true,
  };
}

function whatRemains(
  { passkeyStale, trustedTaken, webSignInOff }: RotationRemains,
  lang: Lang,
): RotationMessage {
  const sentences = [
    "The old 12 words open nothing. Print a new Recovery code, and write down your new Lost-device code: the old ones were made from the old words.",
    "Your other devices are sent the new keys and stop keeping the old words. A new backup starts now, under the new words: restore from it, not from older ones.",
  ];
  const steps: RotationStep[] = ["recoveryCode", "lostDeviceCode"];
  if (passkeyStale) {
    sentences.push("Your passkey still holds the old words: update it so it can bring you back.");
    steps.push("updatePasskey");
  }
  if (trustedTaken) {
    sentences.push(
      "Your trusted contacts held pieces of the old words; those pieces were taken back. Choose them again.",
    );
    steps.push("trustedContacts");
  }
  if (webSignInOff) {
    sentences.push("Sign-in on the website was turned off. Turn it on again if you use it.");
    steps.push("websiteSignIn");
  }
  return {
    title: "Your account now opens with your new 12 words",
    body: sentences.map((sentence) => lang.tx(sentence)).join(" "),
    steps: [...steps, "dismiss"],
  };
}

function whileItWaits({ mine, commitAt }: PendingRotation, now: number, lang: Lang): RotationMessage {
  const left = rotationLeft(commitAt, now, lang);
  if (mine)
    return {
      title: "Moving to new recovery words",
      body: lang.tx(
        "Done in {0}. Until then your old 12 words still work, and any of your other devices can stop it.",
        left,
      ),
      steps: ["cancel"],
    };
  return {
    title: "A device asked to move your account to new recovery words",
    body: lang.tx(
      "It finishes in {0} unless it is stopped. If it was not you, tap Not me: your Velmura PIN stops it.",
      left,
    ),
    steps: ["ack", "veto"],
    alert: true,
  };
}

/** "2 days 3 h", "5 h 7 min" */
export function rotationLeft(until: number, now: number, lang: Lang): string {
  const minutes = Math.floor(Math.max(0, until - now) / minute);
  const hours = Math.floor(minutes / 60);
  const days = Math.floor(hours / 24);
  if (days === 1) return lang.tx("1 day {0} h", hours % 24);
  return days > 1
    ? lang.tx("{0} days {1} h", days, hours % 24)
    : lang.tx("{0} h {1} min", hours, minutes % 60);
}
