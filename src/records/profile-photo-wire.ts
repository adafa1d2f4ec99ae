import { type Message, newMessage } from "./message.ts";

/** What a reply to a profile photo quotes. */
export const profilePhotoText = "Profile photo";
/** The target of a reply to a photo whose owner isn't named. */
const unnamed = "pfp-reply";

/** The target of a reply to this person's photo. */
export function profilePhotoWire(owner: string | undefined): string | undefined {
  return owner ? `pfp:${owner}` : undefined;
}

export function profilePhotoOwner(target: string | undefined): string | undefined {
  return /^pfp:(.+)$/s.exec(target ?? "")?.[1];
}

/** Whether a reply quotes somebody's profile photo rather than a message. */
export function isProfilePhotoWire(target: string | undefined): boolean {
  return target === unnamed || profilePhotoOwner(target) !== undefined;
}

/** Stands for the photo where the composer expects a message to answer. */
export function profilePhotoQuote(owner: string | undefined, now: number): Message {
  return newMessage(profilePhotoWire(owner) ?? unnamed, false, profilePhotoText, now);
}
