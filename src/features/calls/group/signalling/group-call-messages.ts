import * as v from "valibot";
import { flag, listOf, maybe, upTo } from "#features/messaging/kinds/wire-fields.ts";
import type { Json } from "#records/message.ts";
import { callNets } from "../../engine/call-session.ts";
import { candidates, description } from "../../engine/signalling/call-messages.ts";

const name = upTo(64);
const account = upTo(128);
const sessionNonce = maybe(name);

function message<const Kind extends string, Fields extends v.ObjectEntries>(kinds: Kind[], fields: Fields) {
  return v.object({ kind: v.picklist(kinds), cid: name, gid: upTo(256), to: maybe(account), ...fields });
}

const groupCallMessage = v.variant("kind", [
  message(["invite"], {
    jn: sessionNonce,
    video: flag,
    ts: maybe(v.pipe(v.number(), v.finite())),
    // Who has begun the call and when, where somebody else asks one more member to it.
    by: maybe(account),
    at: maybe(v.pipe(v.number(), v.safeInteger())),
  }),
  message(["decline"], {}),
  message(["probe"], {}),
  message(["join"], { jn: sessionNonce, video: flag }),
  message(["leave"], { jn: sessionNonce, end: flag, ringing: flag }),
  message(["here"], { on: maybe(listOf(maybe(account), 256)) }),

  message(["offer"], {
    sdp: description("offer"),
    sn: sessionNonce,
    jn: sessionNonce,
    fresh: flag,
    restart: flag,
    mk: maybe(name),
    // The offer's name, which the answer repeats: over a narrow line it may come when there is another offer already.
    re: maybe(name),
  }),
  message(["answer"], { sdp: description("answer"), sn: sessionNonce, mk: flag, re: maybe(name) }),
  message(["ice"], { cands: candidates }),
  message(["mk_off"], {}),

  message(["gmute"], { on: flag }),
  message(["gcam"], { off: flag }),
  message(["gnetq"], { q: v.fallback(v.picklist(callNets), "good") }),
  message(["gscreen_on", "gscreen_off"], {}),

  message(["grec_req"], { nx: maybe(v.number()) }),
  message(["grec_ok"], { nx: flag }),
  message(["grec_no"], { why: maybe(name) }),
  message(["grec_paused"], { who: maybe(account), why: maybe(name) }),
  message(["grec_policy"], { blocked: flag }),
  message(["grec_on", "grec_off", "grec_withdraw", "grec_fail"], {}),

  message(["gkey"], { k: name, g: v.pipe(v.number(), v.safeInteger()) }),
  message(["gsrv_in"], { id: v.pipe(upTo(256), v.nonEmpty()) }),
  message(["gsrv_out"], {}),
]);

/** What a member has said about a call of the group. */
export type GroupCallMessage = v.InferOutput<typeof groupCallMessage>;
export type GroupCallKind = GroupCallMessage["kind"];
export type GroupMessageOf<Kind extends GroupCallKind> = GroupCallMessage & { kind: Kind };

/** What this device says, without the names of the call and its group. */
export type GroupCallWords = { readonly kind: GroupCallKind; readonly to?: string } & Json;

/** The messages that one part of a call reads, with whose they are. */
export type GroupReaders = {
  readonly [Kind in GroupCallKind]?: (from: string, message: GroupMessageOf<Kind>) => unknown;
};

/** Nothing for an unknown kind, or for one that lacks what it is about. */
export function readGroupCallMessage(fields: unknown): GroupCallMessage | undefined {
  const read = v.safeParse(groupCallMessage, fields);
  return read.success ? read.output : undefined;
}
