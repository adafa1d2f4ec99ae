/*
 * Pins the codes, tags and verifiers to fixed values or to Node's own HKDF, since a changed result
 * would no longer match what other devices or the relay hold. The account is generated anew for
 * each run, so its results are compared with derived values or a pattern instead of constants.
 */
import { hkdfSync } from "node:crypto";
import { expect, test } from "vitest";
import { fromHex } from "../primitives/encoding.ts";
import { VelmuraIdentity } from "./identity.ts";
import {
  ballotToken,
  echoTag,
  echoTagFromPub,
  lostCode,
  lostProof,
  lostVerifier,
  pinVerifier,
  voiceId,
} from "./identity-codes.ts";
import { type Argon2Job, argon2id } from "./pin-stretch.ts";

const identity = VelmuraIdentity.generate();
const key = new Uint8Array(32).fill(5);

test("values that leave the device are what the relay and other devices expect", () => {
  // Spaces, dashes and the digits 0, 1, 8 and 9 are dropped and letters are raised, so this counts
  // as A to X without a break.
  const typed = "abcdefgh-ijkl mnop qrstuvwx 0189";
  expect(lostVerifier(typed)).toBe("2c9ecdebeae07eeab5dd00381a7cff7ec71c2da81101f0b6d4551a1da7b05d45");
  expect(lostProof(typed, "ABC")).toBe("cd48a99642e4eca8276c50cac1174448ae49031c0fae8c8b3ce4b2370178fd78");
  expect(echoTag(key, "room")).toBe("NMLU5");
  // Bytes modulo 26 give the letters: 26 wraps to A, and 255 leaves 21, which is V. The digit is
  // 15 & 7 = 7.
  expect(echoTagFromPub(Uint8Array.of(0, 25, 26, 255, 15))).toBe("AZAV7");
  expect(echoTagFromPub(Uint8Array.of(0, 25, 26, 255))).toBe("????0");
  expect(voiceId(key)).toBe("k59rPwd9FQJBNcklNNFOcy");
  expect(ballotToken(key, "poll")).toBe("gNxoEMWpjgDeS7UJG46NvW");
});

test("a linked device shows the same lost-device code", () => {
  const { identityPub, signingPub } = identity;
  const linked = VelmuraIdentity.fromLinkedSecrets(identityPub, signingPub, 1, identity.linkedSecrets());
  // 15 bytes make 24 base32 characters, shown as six groups of four.
  expect(lostCode(identity)).toMatch(/^([A-Z2-7]{4}-){5}[A-Z2-7]{4}$/);
  expect(lostCode(linked)).toBe(lostCode(identity));
});

test("a PIN is stretched at full cost, and bound to the account", async () => {
  const stretched = new Uint8Array(32).fill(8);
  const jobs: Argon2Job[] = [];
  const verifier = await pinVerifier(identity, "1234", {
    // Records the job instead of running it, so the test sees the exact cost and salt and knows
    // the stretched bytes.
    argon2id: async (job) => {
      jobs.push(job);
      return stretched;
    },
  });
  const secrets = Buffer.concat([stretched, identity.key("velmura/pin-key/v1")]);
  expect(verifier).toBe(
    Buffer.from(hkdfSync("sha256", secrets, "", "velmura/pin-verifier/v1", 32)).toString("base64"),
  );
  const secret = new TextEncoder().encode("1234");
  const salt = identity.key("velmura/pin-salt/v1", 16);
  expect(jobs).toEqual([{ secret, salt, memory: 19_456, iterations: 2, parallelism: 1 }]);
  // The real salt differs with each generated account, so a fixed one is put in to get a result
  // that can be pinned.
  expect(argon2id({ ...(jobs[0] as Argon2Job), salt: new Uint8Array(16).fill(1) })).toEqual(
    fromHex("dc5aef0e921d3e874fa74b3c703bad2cf91bf21e8f6a9dc2a95fffb3a076cc85"),
  );
});
