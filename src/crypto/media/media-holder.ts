import { b64u, utf8 } from "../primitives/encoding.ts";
import { hmacSha256 } from "../primitives/primitives.ts";

const mostDevices = 16;
const mostHolders = 20_000;

/** Tells the relay which devices hold a file and how many will fetch it, without naming file or device. */
export const mediaHolder = { fileOf, marks, deviceCount, holders };

/** The part of a media file's name that all its copies share. */
function fileOf(name: string): string {
  const [stem = ""] = name.split(".", 1);
  return stem.slice(stem.lastIndexOf("~") + 1).toLowerCase();
}

/** One mark for the account, one for this device of it. */
function marks(holderKey: Uint8Array, name: string, deviceId: string): { a: string; d: string } {
  const file = fileOf(name);
  return {
    a: mark(holderKey, `velmura/media-holder/a\n${file}`),
    d: mark(holderKey, `velmura/media-holder/d\n${file}\n${deviceId}`),
  };
}

/** Undefined if this device isn't listed, since the list must then be incomplete. */
function deviceCount(
  devices: readonly { readonly device_id?: unknown }[],
  own: string | undefined,
): number | undefined {
  const ids = new Set(devices.map((device) => device.device_id).filter((id) => typeof id === "string"));
  return own !== undefined && ids.has(own) && ids.size <= mostDevices ? ids.size : undefined;
}

/** How many accounts will hold what is sent to a peer, or to the other members of a group. */
function holders(
  own: string | undefined,
  to: { peer: string } | { others: readonly string[] },
): number | undefined {
  if (own === undefined) return undefined;
  const accounts = new Set([own, ...("others" in to ? to.others : [to.peer])]);
  return accounts.size <= mostHolders ? accounts.size : undefined;
}

function mark(key: Uint8Array, text: string): string {
  return b64u(hmacSha256(key, utf8(text)).subarray(0, 16));
}
