import type { CallEngine } from "#features/calls/engine/call-engine.ts";
import type { CallPhase, CallSession } from "#features/calls/engine/call-session.ts";
import type { Json } from "#records/message.ts";
import { friends } from "../friends.ts";
import type { Phone } from "../phone.ts";

/** How long candidates take to leave, and so an accepted call to connect. */
export const untilConnected = 250;

export function engineOf({ app }: Phone): CallEngine {
  return app.calls.engine;
}

export function callOf(phone: Phone): CallSession {
  const { current } = engineOf(phone);
  if (!current) throw new Error("no call");
  return current;
}

export function phasesOf(...phones: Phone[]): CallPhase[] {
  return phones.map((phone) => engineOf(phone).phase);
}

/** A list that gets the reason and the seconds of each call that ends from now on: "hangup 12". */
export function followCalls(phone: Phone): string[] {
  const ends: string[] = [];
  engineOf(phone).follow({ ended: (_, reason, seconds) => ends.push(`${reason} ${seconds}`) });
  return ends;
}

/** Places a call, and waits until it rings. */
export async function ring(caller: Phone, callee: Phone, video = false): Promise<void> {
  await caller.app.calls.engine.startCall(callee.app.relayAccountId ?? "", video);
  await caller.clock.settle();
}

/** Accepts the call that rings, and waits until it is connected. */
export async function pickUp(callee: Phone): Promise<void> {
  await callee.app.calls.engine.accept();
  await callee.clock.skip(untilConnected);
}

/** Two friends in a call that `a` has placed. */
export async function inCall({ video = false } = {}): Promise<{ a: Phone; b: Phone }> {
  const { a, b } = await friends();
  await ring(a, b, video);
  await pickUp(b);
  return { a, b };
}

/** Sends a call's message that no engine has written. Without an id it is about the reader's present call. */
export async function forge(from: Phone, to: Phone, words: Json): Promise<void> {
  const ctl = { op: "call", callId: to.app.calls.engine.current?.callId, ...words };
  await from.app.controls.sendControl(to.app.relayAccountId ?? "", ctl, { late: 0 });
  await from.clock.settle();
}
