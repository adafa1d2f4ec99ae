import type { Message } from "#records/message.ts";

/** The first word of a message's id, for the purposes whose message is drawn as a card. */
const cardWords = new Map([
  ["web", "websig"],
  ["web_ok", "webok"],
]);

/** Makes the id name the request, so that its card finds it again. `unique` is a fresh local id. */
export function webSigninId(purpose: string, sid4: string, unique: string): string {
  const word = cardWords.get(purpose);
  return word ? `${word}:${sid4}:${unique}` : unique;
}

/** The four characters of the request, for a message that is drawn as a card. */
export function webSigninSid4({ id, system }: Pick<Message, "id" | "system">): string | undefined {
  return system ? /^(?:websig|webok):([^:]{4})(?::|$)/.exec(id)?.[1] : undefined;
}

/** Whether a card waits for the digits. The other kind tells of a sign-in that is complete. */
export function isWebRequest({ id }: Pick<Message, "id">): boolean {
  return id.startsWith("websig:");
}

export function webSigninNotice(
  purpose: string,
  { host, sid4, lockedUntil }: { host: string; sid4: string; lockedUntil: string },
): string {
  switch (purpose) {
    case "web":
      return `Signing in to ${host} with your Velmura code · request ${sid4}. If this is you, tap Show code and type the six digits there. If it is not you, tap Not me.`;
    case "web_ok":
      return `You are signed in to ${host} · request ${sid4}. If that was not you, tap Not me: every website session ends.`;
    case "web_locked":
      return `Website sign-in with your Velmura code is locked until ${lockedUntil} after too many wrong codes. Nothing in the app is affected.`;
    default:
      return "Website sign-in with your Velmura code was turned on from one of your devices. If that was not you, turn it off in Settings → Account → Velmura code.";
  }
}
