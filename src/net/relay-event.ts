import type { Fields, Json } from "../platform/platform.ts";
import type { Pause } from "./back-off.ts";
import { fieldsOf, isObject } from "./frames.ts";

/** What the account's channel tells its owner. The fields of a `data` are as the relay sent them. */
export type RelayEvent =
  | { type: "joined" | "closed" | "upgradeRequired" }
  | { type: "error"; error: string }
  | { type: "reconnecting"; data: Pause }
  | { type: "appExpired"; data: { until: string } }
  /** The relay turns this device away; "reason" says what has to be settled first. */
  | { type: "held"; data: Fields }
  /** An envelope. It comes again at each join until the owner acknowledges its "id". */
  | { type: "message"; data: Fields }
  | { type: "typing" | "receipt" | "presence" | "verifyCode" | "lostFlag" | "securityNotice"; data: Fields };

const holds = new Set<unknown>([
  "lost_pending",
  "device_blocked",
  "awaiting_approval",
  "device_auth_required",
  "verify_number",
  "region_unavailable",
]);

/** What a frame means to this device; nothing when it is for another one. */
export function readEvents(event: string, payload: Json | undefined, deviceId?: string): RelayEvent[] {
  switch (event) {
    case "message:new": {
      const data = expectObject(event, payload);
      const forAnother = deviceId !== undefined && typeof data.dev === "string" && data.dev !== deviceId;
      return forAnother ? [] : [{ type: "message", data }];
    }
    case "typing":
    case "receipt":
      return [{ type: event, data: expectObject(event, payload) }];
    case "presence:state":
      return [{ type: "presence", data: expectObject(event, payload) }];
    case "presence:states": {
      const { states } = fieldsOf(payload);
      return (Array.isArray(states) ? states : [])
        .filter(isObject)
        .map((data) => ({ type: "presence", data }));
    }
    case "verify:code":
      return [{ type: "verifyCode", data: expectObject(event, payload) }];
    case "lost:flag":
      return isObject(payload) ? [{ type: "lostFlag", data: payload }] : [];
    case "security:notice":
      return isObject(payload) ? [{ type: "securityNotice", data: payload }] : [];
    default:
      return [];
  }
}

/** Why the relay turns this device away for good; nothing for what another attempt may settle. */
export function readRefusal(response: Fields): RelayEvent | undefined {
  const { reason, until } = response;
  if (reason === "upgrade_required" || reason === "protocol_too_old") return { type: "upgradeRequired" };
  if (reason === "app_expired") return { type: "appExpired", data: { until: String(until ?? "") } };
  return holds.has(reason) ? { type: "held", data: response } : undefined;
}

function expectObject(event: string, payload: Json | undefined): Fields {
  if (!isObject(payload)) throw new TypeError(`"${event}" without its fields`);
  return payload;
}
