import {
  createCipheriv,
  createDecipheriv,
  createHmac,
  diffieHellman,
  generateKeyPairSync,
  randomBytes,
} from "node:crypto";
import type { Browser } from "playwright-core";
import { build, type Rolldown } from "vite";
import { programFolder } from "#platform/node/threads/thread.ts";
import { median, report } from "../report.ts";
import { type Kind, messageTimer, text, timeEach } from "../session-messages.ts";

const rounds = 80;

const rows: { what: string; kind: Kind; count: number; bare(): void }[] = [
  { what: "a message in a running chain", kind: "chain", count: 50, bare: bareMessage },
  { what: "a message with a ratchet step", kind: "step", count: 5, bare: bareStep },
];

/**
 * A short message from one device to another, written and opened, against the same operations in `node:crypto`. That
 * has no ML-KEM in Node.js 22, so the yardstick leaves it out, as it does all encoding.
 */
export async function benchSession(browser: Browser): Promise<void> {
  const places = { "Node.js": await messageTimer(), "the page": await timerInPage(browser) };
  for (const { what, kind, count, bare } of rows) {
    for (const [place, time] of Object.entries(places)) {
      const [ours, yardstick]: [number[], number[]] = [[], []];
      // In turns, so that both meet the same noise.
      for (let round = 0; round < rounds; round++) {
        ours.push(await time(kind, count));
        yardstick.push(timeEach(count, bare));
      }
      report(`${what}, in ${place}`, ["whole", median(ours)], ["node:crypto", median(yardstick)]);
    }
  }
}

async function timerInPage(browser: Browser): Promise<(kind: Kind, count: number) => Promise<number>> {
  const [{ output }] = (await build({
    root: programFolder,
    configFile: false,
    logLevel: "error",
    build: {
      write: false,
      target: "es2023",
      lib: { entry: "bench/session-messages.ts", formats: ["iife"], name: "messages" },
      rolldownOptions: { transform: { define: { "import.meta.url": "location.href" } } },
    },
  })) as [Rolldown.RolldownOutput];
  const page = await browser.newPage();
  await page.addScriptTag({ content: output[0].code });
  await page.evaluate("messages.messageTimer().then((timer) => { window.time = timer; })");
  return (kind, count) => page.evaluate(`time("${kind}", ${count})`);
}

const key = randomBytes(32);
const header = randomBytes(3_100);
const peer = generateKeyPairSync("x25519");

function hmacs(count: number): void {
  for (let done = 0; done < count; done++) createHmac("sha256", key).update(text).digest();
}

/** Each side takes a step of the chain and derives the message's key: four HMACs. */
function bareMessage(): void {
  hmacs(8);
  const nonce = randomBytes(12);
  const cipher = createCipheriv("aes-256-gcm", key, nonce).setAAD(header);
  const sealed = cipher.update(text);
  cipher.final();
  const decipher = createDecipheriv("aes-256-gcm", key, nonce).setAAD(header);
  decipher.setAuthTag(cipher.getAuthTag()).update(sealed);
  decipher.final();
}

/** The reader also makes a new ratchet key, and derives two chains from two shared secrets: six HMACs. */
function bareStep(): void {
  const { privateKey } = generateKeyPairSync("x25519");
  for (let chain = 0; chain < 2; chain++) diffieHellman({ privateKey, publicKey: peer.publicKey });
  hmacs(6);
  bareMessage();
}
