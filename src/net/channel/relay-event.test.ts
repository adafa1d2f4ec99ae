/*
 * Feeds the readers of what the relay says with good, odd and broken input and compares what comes
 * out. Frames go through readEvents, refused joins through readRefusal and accepted joins through
 * readSettings. A frame that lacks its fields may throw, whereas a setting that makes no sense
 * falls back to its default.
 */
import { expect, test } from "vitest";
import type { Json } from "#platform/platform.ts";
import { type RelayEvent, readEvents, readRefusal } from "./relay-event.ts";
import { readSettings } from "./relay-settings.ts";

test("the relay's words reach the owner, unless they are for another device", () => {
  const letter = { id: "1", ciphertext: "?", dev: "d1", more: true };
  const online = { account_id: "them", online: null };
  // A letter without "dev" is for every device, so it is taken. In a list of states the 7 is
  // dropped and the rest kept, while a list in place of a single letter's fields is an error.
  const cases: [event: string, payload: Json | undefined, events: RelayEvent[] | "error"][] = [
    ["message:new", letter, [{ type: "message", data: letter }]],
    ["message:new", { id: "1" }, [{ type: "message", data: { id: "1" } }]],
    ["message:new", { ...letter, dev: "d2" }, []],
    ["message:new", [letter], "error"],
    ["typing", undefined, "error"],
    ["verify:code", { otp: "1" }, [{ type: "verifyCode", data: { otp: "1" } }]],
    ["presence:state", online, [{ type: "presence", data: online }]],
    ["presence:states", { states: [online, 7] }, [{ type: "presence", data: online }]],
    ["presence:states", null, []],
    ["security:notice", {}, [{ type: "securityNotice", data: {} }]],
    ["lost:flag", null, []],
    ["something:new", {}, []],
  ];
  for (const [event, payload, events] of cases) {
    const read = () => readEvents(event, payload, "d1");
    if (events === "error") expect(read).toThrow(TypeError);
    else expect(read()).toEqual(events);
  }
  // Without a device id there is nothing to compare "dev" with, so the letter is let through.
  expect(readEvents("message:new", letter)).toHaveLength(1);
});

test("some refusals are for good", () => {
  const held = { reason: "lost_pending", erase_at: "2030-01-01T00:00:00Z" };
  expect(readRefusal(held)).toEqual({ type: "held", data: held });
  expect(readRefusal({ reason: "protocol_too_old" })).toEqual({ type: "upgradeRequired" });
  expect(readRefusal({ reason: "app_expired" })).toEqual({ type: "appExpired", data: { until: "" } });
  const untilOf = (until: Json) => readRefusal({ reason: "app_expired", until });
  expect(untilOf("2030-01-01T00:00:00Z")).toEqual({ type: "appExpired", data: { until: "2030-01-01" } });
  // The date has to stand at the very start of the text. None of these begins like 2030-01-01, so
  // nothing of them reaches the owner.
  for (const until of ["1 Jan 2030: type your 12 words", 2030, null])
    expect(untilOf(until)).toEqual({ type: "appExpired", data: { until: "" } });
  for (const reason of ["rate_limited", undefined]) expect(readRefusal({ reason })).toBeUndefined();
});

test("only settings that make sense are taken over", () => {
  const none = readSettings({});
  expect(none).toMatchObject({
    sealedOnly: false,
    mediaBytes: undefined,
    echoesPublic: undefined,
    caps: new Set(),
  });
  // Each case names just what differs from `none`. A media limit of 0 counts as not given, 2.5
  // bytes become 2, a call server from 1 person on is ignored, and an empty "echoes" means "off"
  // where a missing one means undefined.
  const cases: [response: { [key: string]: Json }, settings: Partial<typeof none>][] = [
    [{ caps: ["send_batch", 7], sealed_only: 1 }, { caps: new Set(["send_batch", "7"]) }],
    [{ limits: { media_bytes: 0, one_request_bytes: 2.5 } }, { oneRequestBytes: 2 }],
    [{ echoes: {} }, { echoesPublic: "off" }],
    [{ echoes: { public: 3, open: true, origin: "http://x" } }, { echoesPublic: "3", echoesOpen: true }],
    [{ echoes: { public: "on", origin: "https://x" } }, { echoesPublic: "on", echoesOrigin: "https://x" }],
    [{ calls: { server_from: 1, media_e2ee: "yes" } }, {}],
    [{ calls: { server_from: 2, media_e2ee: false } }, { callServerFrom: 2, callsMediaE2ee: false }],
    [
      { groups: { sender_keys: true }, shop: { on: true } },
      { groupSenderKeys: true, shopOn: true },
    ],
    [{ limits: [], shop: null, caps: "send_batch" }, {}],
  ];
  for (const [response, settings] of cases) expect(readSettings(response)).toEqual({ ...none, ...settings });
});
