import { asInteger, asObject, asObjects, asText, asTexts, readTime } from "#core/json.ts";
import type { JsonObject } from "#core/json-object.ts";
import { pathOf } from "../address.ts";
import type { Reply } from "../exchange.ts";
import { call } from "./call.ts";
import { pinError } from "./pin-errors.ts";
import { errorCode, failed, faulty, notByRelay, on, refusal } from "./refusals.ts";
import {
  RelayCertRefused,
  RelayDeviceRequestGone,
  RelayException,
  RelayUnauthorized,
} from "./relay-errors.ts";

/** What an account states about one of its devices. Keys and signatures are base64. */
export interface DeviceRecord {
  device_id: string;
  /** Ed25519, signs for the device. */
  device_pub: string;
  /** By the account, over the id, the key and the label. */
  signature: string;
  label: string;
  spk?: string | undefined;
  spk_sig?: string | undefined;
  cert?: object | undefined;
}

/** The record with which a device presents itself, and the proof that it is the one. */
export interface PresentedDevice extends DeviceRecord {
  is_primary: boolean;
  device_proof: string;
  /** When the proof was made, in seconds. */
  device_ts: number;
  /** The device was removed, and its user wants it back. */
  again?: true | undefined;
}

/** The devices of this account, as its relay lists them. Fields of the wrong type are left out. */
type OwnDevices = ReturnType<typeof readDevices>;
export type OwnDevice = OwnDevices["devices"][number];
export type LeftDevice = OwnDevices["left"][number];
/** A device that asks to join. */
export type DeviceRequest = OwnDevices["requests"][number];

/** How devices join their account, and how they leave it. Each `pin` here is the verifier made from the PIN. */
export const deviceCalls = {
  registerDevice: (device: PresentedDevice) =>
    call({
      to: "POST /api/devices",
      as: "account",
      body: device,
      limit: 8000,
      ok: ({ status, json }) => status === 200 || (status === 202 && json?.pending === true),
      read: ({ fields }) => ({
        /** Present while another device has to approve this one. */
        request: fields.get("pending") === true ? (asObject(fields.get("request")) ?? {}) : undefined,
        deviceToken: asText(fields.get("device_token")) || undefined,
        /** The ids of the devices that were removed to make room for this one. */
        replaced: asTexts(fields.get("replaced")),
      }),
      errors: [deviceRefused, on(401, RelayUnauthorized), faulty("device")],
    }),

  listDevices: () =>
    call({
      to: "GET /api/devices",
      as: "account",
      limit: 8000,
      isLong: true,
      read: ({ fields }) => readDevices(fields),
      errors: [faulty("devices")],
    }),

  revokeDevice: (deviceId: string) =>
    call({
      to: pathOf`DELETE /api/devices/${deviceId}`,
      as: "device",
      limit: 8000,
      errors: [pinError, notByRelay, failed("revoke")],
    }),

  /** Publishes the signed list, and gives the number under which the relay has it. */
  putDeviceList: (list: object) =>
    call({
      to: "PUT /api/devices/list",
      as: "device",
      body: { dl: list },
      limit: 12_000,
      ok: ({ status, json }) => status === 200 && Number.isInteger(json?.seq),
      read: ({ fields }) => fields.integer("seq"),
      errors: [pinError, codeOr("dl")],
    }),

  /** Gives whether new devices have to be let in from now on. */
  setDeviceApproval: (on: boolean, pin?: string) =>
    call({
      to: "PUT /api/devices/approval",
      as: "device",
      body: { on, pin },
      limit: 10_000,
      read: ({ fields }) => fields.get("approval") === true,
      errors: [pinError, failed("device approval")],
    }),

  answerDeviceRequest: (requestId: string, approve: boolean) =>
    call({
      to: pathOf`POST /api/devices/requests/${requestId}/${approve ? "approve" : "deny"}`,
      as: "device",
      headers: { "content-type": "application/json" },
      limit: 10_000,
      errors: [pinError, notByRelay, on(404, RelayDeviceRequestGone), failed("device request")],
    }),

  /** Adds a device, or gives one a new certificate. One that `renews` adds none. */
  linkDevice: (device: DeviceRecord & { renews?: true }) =>
    call({
      to: "POST /api/devices/link",
      as: "device",
      body: device,
      limit: 12_000,
      errors: [notByRelay, codeOr("link")],
    }),
};

function deviceRefused(reply: Reply): Error | undefined {
  const { status } = reply;
  const code = errorCode(reply) ?? "";
  if (status === 409) return new RelayException("device_cap");
  if (status !== 403 && status !== 422) return undefined;
  if (code.startsWith("cert_") || code === "bad_signature") return new RelayCertRefused(code);
  return status === 403 ? pinError(reply) : undefined;
}

/** The relay's error code, or else one made of `what` and the status: "dl_500". */
function codeOr(what: string): (reply: Reply) => RelayException {
  return ({ status, json }) => refusal(status, String(json?.error ?? `${what}_${status}`));
}

function readDevices(fields: JsonObject) {
  const has = (name: string) => Object.hasOwn(fields.fields, name);
  const isOn = (name: string) => fields.get(name) === true;
  return {
    devices: fields.list("devices").flatMap(({ fields: row }) => readDevice(row) ?? []),
    /** The signed list: null when there is none yet, and missing where the relay keeps none. */
    device_list: asObject(fields.get("device_list")) ?? (has("device_list") ? null : undefined),
    /** Devices that aren't there any more, although the list still names them. */
    left: asObjects(fields.get("left")).flatMap(readLeftDevice),
    /** How many an account may have. */
    limit: asInteger(fields.get("limit")),
    link_v3: isOn("link_v3"),
    device_lists: isOn("device_lists"),
    session_v2: isOn("session_v2"),
    shed_words: isOn("shed_words"),
    /** Missing where the relay can't move accounts to new words. */
    rotation: has("rotation") ? isOn("rotation") : undefined,
    /** New devices have to be let in. */
    approval: isOn("approval"),
    requests: asObjects(fields.get("requests")).map((row) =>
      textsOf(row, "request", "label", "device_id", "at", "until"),
    ),
  };
}

function readLeftDevice({ at, blocked, device_id }: Readonly<Record<string, unknown>>) {
  const time = readTime(at);
  return typeof device_id === "string" && time !== undefined
    ? { device_id, at: time, blocked: blocked === true }
    : [];
}

/** Nothing for a row without an id. */
function readDevice(row: Readonly<Record<string, unknown>>) {
  const { device_id, cert, is_primary, blocked } = row;
  if (typeof device_id !== "string" || !device_id) return undefined;
  return {
    device_id,
    ...textsOf(row, "device_pub", "signature", "label", "role", "spk", "spk_sig"),
    /** ISO 8601. */
    ...textsOf(row, "added_at", "last_seen_at"),
    cert: asObject(cert),
    is_primary: is_primary === true,
    /** The device was blocked, and erases itself. */
    blocked: blocked === true,
  };
}

type Texts<Name extends string> = { readonly [Each in Name]?: string };

function textsOf<Name extends string>(row: Readonly<Record<string, unknown>>, ...names: Name[]): Texts<Name> {
  const texts = names.map((name) => [name, row[name]]).filter(([, value]) => typeof value === "string");
  return Object.fromEntries(texts) as Texts<Name>;
}
