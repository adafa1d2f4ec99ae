import { asObject, asObjects } from "#core/json.ts";
import type { Pause } from "./back-off.ts";

type Fields = Readonly<Record<string, unknown>>;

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
  | { type: "typing" | "receipt" | "presence" | "verifyCode" | "lostFlag" | "securityNotice"; data: Fields }
  /** Another device of the account has declined this call behind its lock. */
  | { type: "ringDone"; data: Fields };

const holds = new Set<unknown>([
  "lost_pending",
  "device_blocked",
  "awaiting_approval",
  "device_auth_required",
  "verify_number",
  "region_unavailable",
  "device_removed",
  "in_use_elsewhere",
]);

/** What a frame means to this device; nothing when it is for another one. */
export function readEvents(event: string, payload: unknown, deviceId?: string): RelayEvent[] {
  switch (event) {
    case "message:new": {
      const data = fieldsOf(event, payload);
      const forAnother = deviceId !== undefined && typeof data.dev === "string" && data.dev !== deviceId;
      return forAnother ? [] : [{ type: "message", data }];
    }
    case "typing":
    case "receipt":
      return [{ type: event, data: fieldsOf(event, payload) }];
    case "presence:state":
      return [{ type: "presence", data: fieldsOf(event, payload) }];
    case "presence:states":
      return asObjects(asObject(payload)?.states).map((data) => ({ type: "presence", data }));
    case "verify:code":
      return [{ type: "verifyCode", data: fieldsOf(event, payload) }];
    case "ring:done":
      return [{ type: "ringDone", data: fieldsOf(event, payload) }];
    case "lost:flag":
      return asObjects([payload]).map((data) => ({ type: "lostFlag", data }));
    case "security:notice":
      return asObjects([payload]).map((data) => ({ type: "securityNotice", data }));
    default:
      return [];
  }
}

/** Why the relay turns this device away for good; nothing for what another attempt may settle. */
export function readRefusal(response: Fields): RelayEvent | undefined {
  const { reason, until } = response;
  if (reason === "upgrade_required" || reason === "protocol_too_old") return { type: "upgradeRequired" };
  if (reason === "app_expired") return { type: "appExpired", data: { until: dateOf(until) } };
  return holds.has(reason) ? { type: "held", data: response } : undefined;
}

/** The date alone. It stands in a text of Velmura's own, so the rest of what the relay says there is dropped. */
function dateOf(value: unknown): string {
  return /^\d{4}-\d\d-\d\d/.exec(String(value))?.[0] ?? "";
}

function fieldsOf(event: string, payload: unknown): Fields {
  const fields = asObject(payload);
  if (!fields) throw new TypeError(`"${event}" without its fields`);
  return fields;
}
