import * as v from "valibot";
import { flag, maybe, upTo } from "#features/messaging/kinds/wire-fields.ts";
import type { Json } from "#records/message.ts";
import { callNets } from "../call-session.ts";

const name = upTo(64);
const unlessFalse = v.fallback(v.boolean(), true);

/** A call needs three at most. Hundreds freeze the window, and with it the button that would close the microphone. */
const mostLanes = 8;
/** Lines in which a lane says how its formats are used. Browsers write some dozens, and thousands freeze the window for minutes. */
const mostDetails = 256;

/** The kind of a message says whether it is an offer or an answer, whatever its own "type" claims. */
export function description<Type extends "offer" | "answer">(type: Type) {
  return v.pipe(
    v.object({ sdp: upTo(256 * 1024) }),
    v.check(({ sdp }) => {
      const [, ...lanes] = sdp.split(/^m=/m);
      const details = lanes.map((lane) => lane.match(/^a=(rtcp-fb|fmtp):/gm)?.length ?? 0);
      return lanes.length <= mostLanes && details.every((count) => count <= mostDetails);
    }),
    v.transform(({ sdp }) => ({ type, sdp })),
  );
}

const candidate = v.object({
  candidate: upTo(1024),
  sdpMid: v.fallback(v.nullable(name), null),
  sdpMLineIndex: v.fallback(v.nullable(v.pipe(v.number(), v.integer())), null),
});

/** Far more than a machine with many networks finds for one call. */
export const mostCandidates = 256;

export const candidates = v.pipe(
  v.custom<unknown[]>(Array.isArray),
  v.transform((list) => list.slice(0, mostCandidates)),
  v.array(maybe(candidate)),
  v.transform((list) => list.filter((one) => one !== undefined)),
);

/** `aid` names the device of the callee that has answered, or is about to. */
function message<const Kind extends string, Fields extends v.ObjectEntries>(kinds: Kind[], fields: Fields) {
  return v.object({ kind: v.picklist(kinds), callId: name, aid: maybe(name), ...fields });
}

const callMessage = v.variant("kind", [
  message(["offer"], {
    sdp: description("offer"),
    video: flag,
    show: unlessFalse,
    ts: maybe(v.pipe(v.number(), v.finite())),
    rs: flag,
    mk: maybe(name),
  }),
  message(["accepting"], { wait: maybe(name) }),
  message(["answer"], { sdp: description("answer"), rs: flag, mk: flag }),
  message(["answered", "accept_fail", "reject", "busy", "media_up"], {}),
  message(["end"], { reason: maybe(name), gid: maybe(upTo(256)) }),

  message(["ice"], { cand: candidate }),
  message(["ice_batch"], { cands: candidates }),
  message(["rsreq", "mk_off"], {}),
  message(["rsoffer"], { sdp: description("offer"), n: maybe(v.number()) }),
  message(["rsanswer"], { sdp: description("answer"), n: maybe(v.number()) }),
  message(["netq"], { q: v.fallback(v.picklist(callNets), "good") }),

  message(["vreq", "vok", "vno", "screen_on", "screen_off"], {}),
  message(["cam"], { on: unlessFalse }),
  message(["reoffer", "sreoffer"], { sdp: description("offer") }),
  message(["reanswer", "sreanswer"], { sdp: description("answer") }),

  message(["rec_req"], { nx: maybe(v.number()) }),
  message(["rec_ok"], { nx: flag }),
  message(["rec_no"], { why: maybe(name) }),
  message(["rec_policy"], { blocked: flag }),
  message(["rec_stop", "rec_on", "rec_off", "rec_fail"], {}),
]);

/** What the other side of a call has said. */
export type CallMessage = v.InferOutput<typeof callMessage>;
export type CallKind = CallMessage["kind"];
export type MessageOf<Kind extends CallKind> = CallMessage & { kind: Kind };

/** What this side says, without the call's id. */
export type CallWords = { readonly kind: CallKind } & Json;

/** The messages that one part of a call reads. */
export type Readers = { readonly [Kind in CallKind]?: (message: MessageOf<Kind>) => unknown };

/** Nothing for an unknown kind, or for one that lacks what it is about. */
export function readCallMessage(fields: unknown): CallMessage | undefined {
  const read = v.safeParse(callMessage, fields);
  return read.success ? read.output : undefined;
}
