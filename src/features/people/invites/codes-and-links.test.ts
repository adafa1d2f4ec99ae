/*
 * Checks the text rules behind adding people: reading and writing invite links, deriving and
 * displaying account codes, and which handles are allowed. All of it calls plain functions with
 * fixed texts, without a phone or a relay.
 */
import { expect, test } from "vitest";
import { checkChar, deriveCode, displayCode } from "#crypto/identity/velmura-code.ts";
import { ownName } from "../contacts/official-account.ts";
import { autoHandle, validateHandle } from "../handles/handle-rules.ts";
import { inviteUri, inviteWebUri, parseInvite } from "./invite-link.ts";

/**
 * Has letters among its digits, so the upper-case variants below show that ids are brought to
 * lower case.
 */
const account = "0a1b2c3d-0000-4000-8000-00000000000f";

// An empty object means that the account is accepted and the rest dropped: "a+b" decodes to "a b",
// which is no handle, and "short" has 5 characters where a referral needs 8. Undefined means that
// the whole text is refused, as with 65 digits or a path that ends in "/i/".
test.each([
  [
    `velmura://add?a=${account}&h=:Ann_B&p=code&r=referral`,
    { handle: "Ann_B", preAuth: "code", referral: "referral" },
  ],
  [`https://anywhere.example/x/i?a=${account.toUpperCase()}&h=a+b&r=short`, {}],
  [`velmura://add?a=${account}&h=Velmura_Beta`, {}],
  [`  ${account.toUpperCase()} `, {}],
  ["velmura://add?a=%20", undefined],
  [`https://anywhere.example/i/?a=${account}`, undefined],
  [`${"a".repeat(65)}`, undefined],
  ["hello", undefined],
])("the invite %j", (text, rest) => {
  // toEqual treats a key that is undefined like a missing one, so the cases list only what
  // survives.
  expect(parseInvite(text)).toEqual(rest && { accountId: account, ...rest });
});

test("an invite survives its own link, whatever is in it", () => {
  // Unescaped, the "&" would end the code early and the "+" would come back as a space.
  const invite = { accountId: account, handle: "Ann12", preAuth: "x/y&c=+", referral: undefined };
  expect(inviteUri(invite)).toBe(`velmura://add?a=${account}&h=Ann12&p=x%2Fy%26c%3D%2B`);
  expect(parseInvite(inviteUri(invite))).toEqual(invite);
  expect(parseInvite(inviteWebUri(invite, "velmura.example"))).toEqual(invite);
});

test("the code of an account is the one that all devices derive", () => {
  const zeros = "00000000-0000-0000-0000-000000000000";
  expect([deriveCode(zeros, 1), deriveCode(zeros, 0)]).toEqual(["0QVB7CRYTN", "95RPSXMTYB"]);
  expect(deriveCode(account.toUpperCase(), 7)).toBe(deriveCode(account, 7));
  expect(checkChar("ABC")).toBe("6");
  expect([displayCode("0QVB7CRYTN"), displayCode("short")]).toEqual(["0QVB7-CRYTN", "short"]);
});

test.each([
  [" :::Ann_1 ", undefined],
  ["", "Pick a Velmura-Handle so people know who you are."],
  ["a", "A Velmura-Handle is 2–20 letters, numbers, or _ (no spaces or symbols)."],
  ["a".repeat(21), "A Velmura-Handle is 2–20 letters, numbers, or _ (no spaces or symbols)."],
  ["V_e_L_mura7", expect.stringContaining("reserved for the official account")],
])("the handle %j", (handle, refusal) => {
  expect(validateHandle(handle)).toEqual(refusal);
});

test("a handle that is given is one that may be taken", () => {
  const handles = Array.from({ length: 50 }, autoHandle);
  // Keeps the offenders, so a failure prints the handles at fault.
  expect(handles.filter((handle) => !/^[A-Z][a-z]+\d\d$/.test(handle) || validateHandle(handle))).toEqual([]);
});

test("built-in texts name the official account, and nobody else who is called alike", () => {
  expect(ownName("Ask :Velmura. Or :Velmura_Beta, not :Velmura-x")).toBe(
    "Ask :Velmura_Beta. Or :Velmura_Beta, not :Velmura-x",
  );
});
