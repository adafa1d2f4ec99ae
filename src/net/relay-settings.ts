import type { Fields, Json } from "../platform/platform.ts";
import { fieldsOf, isObject, positive } from "./frames.ts";

/** What the relay offers and asks for, as it says whenever it lets this device in. */
export type RelaySettings = Readonly<ReturnType<typeof readSettings>>;

export function readSettings({ caps, sealed_only, limits, echoes, calls, groups, shop }: Fields) {
  const { media_bytes, one_request_bytes } = fieldsOf(limits);
  const { public: openness, open, business, broadcasts, origin } = fieldsOf(echoes);
  const { media_e2ee, server_from } = fieldsOf(calls);
  return {
    caps: new Set(Array.isArray(caps) ? caps.map(String) : []) as ReadonlySet<string>,
    /** It takes no envelope that shows its sender. */
    sealedOnly: sealed_only === true,
    mediaBytes: positive(media_bytes),
    oneRequestBytes: positive(one_request_bytes),
    echoesPublic: isObject(echoes) ? String(openness ?? "off") : undefined,
    echoesOpen: open === true,
    echoesBusiness: business === true,
    echoesBroadcasts: broadcasts === true,
    echoesOrigin: typeof origin === "string" && origin.startsWith("https://") ? origin : undefined,
    callsMediaE2ee: typeof media_e2ee === "boolean" ? media_e2ee : undefined,
    /** From so many people on, a call goes over the relay's call server. */
    callServerFrom: isInteger(server_from) && server_from >= 2 ? server_from : undefined,
    groupSenderKeys: fieldsOf(groups).sender_keys === true,
    shopOn: fieldsOf(shop).on === true,
  };
}

function isInteger(value: Json | undefined): value is number {
  return Number.isInteger(value);
}
