/*
 * Measures what the abuse proofs cost, once on the way between phones and once in the check of a
 * report. The first bench sends the same bursts of texts through two relays, one of which answers
 * 404 for the key, and compares the times per text. The second builds a report of 2,000 proofs
 * beforehand, then times its parsing and checking against the same JSON and HMACs without the
 * rest.
 */
import { createHmac } from "node:crypto";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { hmacSha256, randomBytes } from "#crypto/primitives/primitives.ts";
import { frank } from "#crypto/sessions/frank.ts";
import { checkItems, readReport } from "#relay/board/report.ts";
import { Given } from "#relay/server/requests/given.ts";
import { startWithSwitches } from "#test/relay-switches.ts";
import { chatWith, newPhone } from "./phone.ts";
import { median, report } from "./report.ts";
import { timeEach } from "./session-messages.ts";

const burst = 300;

/** Texts from phone to phone on a relay whose board gives its key, and on one whose board doesn't. The goal is 1.3. */
export async function benchProofs(): Promise<void> {
  const proved = await pair(true);
  const plain = await pair(false);
  const [withKey, without]: [number[], number[]] = [[], []];
  // The two relays take turns, so a slowdown of the machine falls on both rather than on one side
  // of the comparison.
  for (let round = 0; round < 9; round++) {
    withKey.push(await proved.send(burst));
    without.push(await plain.send(burst));
  }
  report("a text with its proof", ["with the key", median(withKey)], ["without", median(without)]);
  await Promise.all([proved.stop(), plain.stop()]);
}

async function pair(hasKey: boolean) {
  const folder = await mkdtemp(join(tmpdir(), "velmura-bench-"));
  const relay = await startWithSwitches({ port: 0, folder });
  // Must come before the phones are made, so that they meet the 404 from their first request for
  // the key.
  if (!hasKey) relay.test.answer("/api/board/abuse/key", 404);
  const ann = await newPhone(relay.url);
  const bob = await newPhone(relay.url);
  const atAnn = await chatWith(ann.app, bob.app);
  const atBob = await chatWith(bob.app, ann.app);
  // Key and first message are dealt with here, so they stay out of the timed bursts.
  await ann.app.abuseKeys.ensureAbuseKey();
  await bob.app.outgoing.sendMessage(atBob, "Hello");
  await ann.app.until(() => atAnn.messages.length > 0);

  /** Gives the milliseconds for one. */
  async function send(count: number): Promise<number> {
    // Counted from what is there already, as the chat grows with each round: from 1 message the
    // goal is 301, then 601.
    const goal = atBob.messages.length + count;
    const started = performance.now();
    // The sends aren't awaited, so they overlap, and the result is the burst's time shared among
    // its texts: 600 ms for 300 give 2.
    for (let sent = 0; sent < count; sent++) ann.app.outgoing.sendMessage(atAnn, "See you at eight?");
    await bob.app.until(() => atBob.messages.length === goal);
    return (performance.now() - started) / count;
  }

  async function stop(): Promise<void> {
    await Promise.all([ann.stop(), bob.stop()]);
    await relay.stop();
    await rm(folder, { recursive: true });
  }

  return { send, stop };
}

/** The board's check of 2,000 items, beside their bare HMACs and the reading of their JSON. The goal is 3. */
export async function benchReport(): Promise<void> {
  const bindKey = randomBytes(32);
  const parties = { abuseKeyId: "k1", from: "bob", to: "ann" };
  const proofs = Array.from({ length: 2000 }, (_, n) => {
    const p = JSON.stringify({ mid: `w${n}`, text: "See you at eight?" });
    const key = randomBytes(32);
    return { p, key, commitment: hmacSha256(key, utf8(p)) };
  });
  const items = proofs.map(({ commitment, key, p }, at) => {
    const [k, t, s] = [key, commitment, frank.bindTag(bindKey, parties, commitment)].map(toBase64);
    return { p, k, t, b: parties.abuseKeyId, s, wire: `w${at}`, at };
  });
  const sent = { v: 1, reporter: "ann", about: "bob", reason: "Spam", scope: "chat", items, context: [] };
  const json = JSON.stringify(sent);

  function check(): void {
    const read = readReport(new Given(JSON.parse(json)));
    const checked = read && checkItems(read, parties.abuseKeyId, [bindKey]);
    // A refused report counts as a failure too, so a quick rejection can't pass for a quick check.
    if (!checked?.every(({ verified }) => verified)) throw new Error("a proof doesn't hold");
  }

  function bare(): void {
    JSON.parse(json);
    // Each proof takes two HMACs, the inner one with its own key over the text and the outer one
    // with the bind key over that digest, 4,000 in all.
    for (const { key, p } of proofs)
      createHmac("sha256", bindKey).update(createHmac("sha256", key).update(p).digest()).digest();
  }

  const rounds = Array.from({ length: 21 }, () => ({ checked: timeEach(1, check), bare: timeEach(1, bare) }));
  const checked = median(rounds.map((one) => one.checked));
  const yardstick = median(rounds.map((one) => one.bare));
  report("a report of 2,000 proofs", ["checked", checked], ["HMACs and JSON", yardstick]);
}
