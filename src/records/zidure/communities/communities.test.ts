/*
 * Takes a membership and a list of rules through their written forms and back, and checks what is
 * kept, dropped or tidied on the way.
 */
import { expect, test } from "vitest";
import { CommunityInfo } from "./community-info.ts";
import { CommunityRule } from "./community-rule.ts";
import { Membership } from "./membership.ts";

test("a membership comes back from its stored form, and what the service says of the moment isn't stored", () => {
  const info = CommunityInfo.fromJson({
    id: "c",
    handle: "sea",
    listing: "hidden",
    join: "paid",
    prices: { month: 20.7, year: "odd" },
    key_epoch: 3,
    pins: ["p"],
    code_days: 30,
    member_cap: 50,
  });
  expect([CommunityInfo.isHidden(info), info.prices.month, info.codeDays]).toEqual([true, 20, 30]);
  const member = Membership.of(info, { r: 2 });
  Object.assign(member, {
    role: "co",
    state: "active",
    plan: "month",
    until: 5,
    seen: 7,
    pendingRequests: 4,
  });
  // `fromJson` drops a key that isn't 32 bytes long. Epoch 0 must survive too, though it is falsy.
  member.keys.set(0, new Uint8Array(32).fill(9));
  // Going through real JSON text turns epochs into strings and drops undefined values, as storing
  // would.
  const stored = JSON.parse(JSON.stringify(Membership.toJson(member)));
  // "once" has no price here, yet stays as a name because `toJson` writes null for it.
  expect(Object.keys(stored.info.prices)).toEqual(["once", "month", "year"]);
  expect(Membership.fromJson(stored)).toEqual({
    ...member,
    info: { ...info, codeDays: undefined, memberCap: undefined },
    pendingRequests: 0,
  });
});

test("rules are read and written as one text", () => {
  const text = " No spam \n No repeated posts.\nNone.\n \n\nBe kind\n";
  const rules = [
    { name: "No spam", body: "No repeated posts.\nNone." },
    { name: "Be kind", body: "" },
  ];
  expect(CommunityRule.parse(text)).toEqual(rules);
  // Were the nameless rule written, its body would be read back as a name.
  const written = CommunityRule.write([...rules, { name: " ", body: "Without a name" }]);
  expect(CommunityRule.parse(written)).toEqual(rules);
  expect([CommunityRule.parse(" \n"), CommunityRule.write([])]).toEqual([[], ""]);
});
