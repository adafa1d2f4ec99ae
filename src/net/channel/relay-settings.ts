import { asObject, asTexts } from "#core/json.ts";
import { positive } from "./frames.ts";

/** What the relay offers and asks for, as it says whenever it lets this device in. */
export type RelaySettings = Readonly<ReturnType<typeof readSettings>>;

export function readSettings(response: Record<string, unknown>) {
  const part = (name: string) => asObject(response[name]) ?? {};
  const { media_bytes, one_request_bytes } = part("limits");
  const { public: openness, open, business, broadcasts, origin } = part("echoes");
  const { media_e2ee, server_from } = part("calls");
  return {
    caps: new Set(asTexts(response.caps)) as ReadonlySet<string>,
    /** It takes no envelope that shows its sender. */
    sealedOnly: response.sealed_only === true,
    mediaBytes: positive(media_bytes),
    oneRequestBytes: positive(one_request_bytes),
    echoesPublic: asObject(response.echoes) ? String(openness ?? "off") : undefined,
    echoesOpen: open === true,
    echoesBusiness: business === true,
    echoesBroadcasts: broadcasts === true,
    echoesOrigin: typeof origin === "string" && origin.startsWith("https://") ? origin : undefined,
    callsMediaE2ee: typeof media_e2ee === "boolean" ? media_e2ee : undefined,
    /** From so many people on, a call goes over the relay's call server. */
    callServerFrom: isInteger(server_from) && server_from >= 2 ? server_from : undefined,
    groupSenderKeys: part("groups").sender_keys === true,
    /** When it was last put back from a copy, by its clock of then. */
    putBackAt: positive(response.put_back),
    shopOn: part("shop").on === true,
  };
}

function isInteger(value: unknown): value is number {
  return Number.isInteger(value);
}
