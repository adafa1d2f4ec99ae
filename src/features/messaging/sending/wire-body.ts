import { utf8 } from "#crypto/primitives/encoding.ts";
import { linkPreviewToJson } from "#records/cards/link-preview.ts";
import { changeable, type Json, type Message, noCopy, noForward, noSave } from "#records/message.ts";

/** The bytes of a body as it is encrypted: keys keep the order in which they were put in, and what is undefined stays out. */
export function bodyBytes(body: Json): Uint8Array {
  return utf8(JSON.stringify(body));
}

/** When a message was written, and what it answers. */
export function msgWire(message: Message): Json {
  return {
    sts: message.sentAt ?? message.ts,
    reply: message.replyToText,
    rw: message.replyToWire,
  };
}

export function permsToWire(perms: number): Json {
  const allowed = (bit: number) => (perms & bit ? false : undefined);
  return { sv: allowed(noSave), fw: allowed(noForward), cp: allowed(noCopy) };
}

export function ttlWire(seconds: number): Json {
  return { ttl: seconds > 0 ? seconds : undefined };
}

export function forwardWire({ forwardHops }: Message): Json {
  return forwardHops > 0 ? { fwd: true, fwdn: forwardHops } : {};
}

/** `sender` is what tells who wrote it. */
export function textBody(message: Message, sender: Json, ttl: number): Json {
  return {
    mid: message.wireId,
    text: message.text,
    ets: message.changedAt.get(changeable.text),
    vo: message.viewOnce || undefined,
    reply: message.replyToText,
    rw: message.replyToWire,
    ...forwardWire(message),
    lp: message.linkPreview && linkPreviewToJson(message.linkPreview),
    ...sender,
    ...permsToWire(message.perms),
    ...ttlWire(ttl),
    en: message.echoTag,
    ep: message.parentWire,
    ...msgWire(message),
  };
}

/** Each of the two layers of an envelope adds a third, and a card, a quote and the keys need room too. */
const mostTextBytes = 500_000;

/** Whether the relay would take a message or an edit with this text. */
export function fitsEnvelope(text: string): boolean {
  return utf8(JSON.stringify(text)).length <= mostTextBytes;
}
