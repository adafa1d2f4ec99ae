/*
 * Checks what comes of each change to a group without a device, a relay or a disk. `acting` puts
 * one account before a small group, a function of `changes.ts` is called on it, and the outcome is
 * the fields to change, a sentence for the user, or undefined. The tests can share `ann`, `bob`
 * and `ended` because the functions assign nothing to the group they are given. The last test
 * covers the count of silent days on which `claim` decides.
 */
import { expect, test } from "vitest";
import { callOnly, type Group, newGroup } from "#records/group.ts";
import { adminSilentDays } from "./admin-silence.ts";
import * as changes from "./changes.ts";

/**
 * Ann is the sole admin and the epoch is 4, unless `more` lays other fields over that.
 */
const acting = (me: string, more: Partial<Group> = {}): changes.Acting => ({
  group: newGroup("g", "Choir", ["ann", "bob", "cem"], ["ann"], 4, "ann", more),
  me,
  label: (account) => `:${account}`,
});
const ann = acting("ann");
const bob = acting("bob");
const ended = acting("ann", { ended: true });
const echo = { hd: "choir", k: "key", tp: [] };
const many = (count: number) => Array.from({ length: count }, (_, index) => `p${index}`);
const tooMany = "A group can have up to 64 members (including you).";

test("a new group has each person once, the user first, and no more than 64", () => {
  // " a " is trimmed to "a", "A" adds nobody beside it, "me" is there already, and neither "" nor
  // "../c" is an account's name. That leaves "a" and "b" after the user.
  const made = changes.create("me", " Choir ", [" a ", "A", "", "me", "b", "../c"]);
  expect(made).toMatchObject({ name: "Choir", members: ["me", "a", "b"], admins: ["me"], epoch: 1 });
  // The limit counts the user too: 63 others make 64 members, and 64 others would make 65.
  expect(changes.create("me", "Choir", many(63))).toHaveProperty("members.length", 64);
  expect(changes.create("me", "Choir", many(64))).toBe(tooMany);
  expect(changes.create("me", "Choir", ["me"])).toBe("Pick at least one contact to add.");
  expect(changes.create("me", "  ", ["a"])).toBe("Give the group a name.");
});

test("a member who is no admin changes nothing, nor does anybody set the rules of an ended group", () => {
  // These look at `ended` before they look at the user's rights. So Bob is refused in the living
  // group, while Ann, though an admin, gets undefined in the ended one.
  const ofLivingGroups = (one: changes.Acting) => [
    changes.describe(one, "new"),
    changes.setPhoto(one, {}),
    changes.demote(one, "ann"),
    changes.dissolve(one),
    changes.setNoExplicitMedia(one, true),
    changes.setPollsAdminsOnly(one, true),
    changes.pin(one, "w1", true),
  ];
  const others = [
    changes.rename(bob, "New"),
    changes.add(bob, ["dan"]),
    changes.remove(bob, "cem"),
    changes.promote(bob, "bob"),
  ];
  for (const outcome of [...ofLivingGroups(bob), ...others]) expect(outcome).toMatch(/^Only an admin can /);
  // A refusal or a change would both pass the filter, so the empty list proves that all seven gave
  // undefined.
  expect(ofLivingGroups(ended).filter(Boolean)).toEqual([]);
});

test.for<[string, changes.Outcome, string | Partial<Group> | undefined]>([
  ["the same name", changes.rename(ann, " Choir "), undefined],
  ["a reserved name", changes.rename(ann, "Ve1mura"), expect.stringContaining("part of a group name")],
  ["only members added", changes.add(ann, ["bob"]), "Those contacts are already members."],
  ["a 65th member", changes.add(ann, many(62)), tooMany],
  [
    "added to a call",
    changes.add(acting("bob", { flags: callOnly }), ["d"]),
    { members: ["ann", "bob", "cem", "d"], admins: ["ann", "d"] },
  ],
  [
    "added to a call that the user has left",
    changes.add(acting("eve", { flags: callOnly }), ["eve"]),
    "Only an admin can add members.",
  ],
  ["the topics of a group", changes.setTopics(ann, ["food"]), undefined],
  [
    "a member's topics",
    changes.setTopics(acting("bob", { echo }), ["food"]),
    "Only the Conductor can set the topics.",
  ],
  ["unknown topics", changes.setTopics(acting("ann", { echo }), ["?"]), "Pick at least one topic."],
  [
    "a Varo's topics",
    changes.setTopics(acting("ann", { echo }), [" Food", "?", "tech", "money", "home"]),
    { echo: { ...echo, tp: ["food", "tech", "money"] } },
  ],
  ["removing oneself", changes.remove(ann, "ann"), "Use “Leave group” to remove yourself."],
  [
    "removing an admin",
    changes.remove(acting("ann", { admins: ["ann", "bob"] }), "bob"),
    { members: ["ann", "cem"], admins: ["ann"] },
  ],
  ["promoting a stranger", changes.promote(ann, "eve"), undefined],
  ["demoting the last admin", changes.demote(ann, "ann"), "A group needs at least one admin."],
  ["the last admin leaves", changes.leave(ann), { members: ["bob", "cem"], admins: ["bob"] }],
  [
    "a fourth pin",
    changes.pin(acting("ann", { pins: ["1", "2", "3"] }), "4", true),
    { pins: ["2", "3", "4"] },
  ],
  ["unpinning what isn't pinned", changes.pin(ann, "1", false), undefined],
  ["one rule beside the other", changes.setNoExplicitMedia(acting("ann", { flags: 3 }), false), { flags: 1 }],
  [
    "a claim on day 29",
    changes.claim(bob, 29),
    "An admin wrote here 29 day(s) ago; a member can take over after 30 silent days.",
  ],
  ["a claim on day 30", changes.claim(bob, 30), { admins: ["ann", "bob"] }],
])("what comes of %s", ([, outcome, expected]) => {
  // Of a change only the fields are compared; its `op`, notices and log entry are not looked at
  // here.
  expect(typeof outcome === "object" ? outcome.fields : outcome).toEqual(expected);
});

test("silence is counted only on a device that has had the chat for 30 days", () => {
  const day = 86_400_000;
  expect(adminSilentDays([undefined], 0, 30 * day - 1)).toBeUndefined();
  expect(adminSilentDays([undefined], 0, 30 * day)).toBe(30);
  // The latest sign of an admin counts: from day 10.5 to day 40 are 29.5 days, which are rounded
  // down to 29.
  expect(adminSilentDays([day, 10.5 * day], 0, 40 * day)).toBe(29);
});
