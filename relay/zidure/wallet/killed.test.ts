/*
 * Runs the relay as a program of its own and kills it five times while one wallet tops up,
 * withdraws coins and deposits them. A request that fails is sent again, unchanged, to a new relay
 * on the same folder. The balance must therefore come out the same after each round, wherever the
 * kill fell.
 */
import { once } from "node:events";
import { expect, onTestFinished, test } from "vitest";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { emptyFolder } from "#test/folder.ts";
import { PlainDevice, type Reply } from "#test/plain/plain-device.ts";
import { startRelayProgram } from "#test/relay-program.ts";
import { blindCoins, openWallet, topUpCode } from "#test/zidure/velm.ts";

const velm = 1000;

// Programs start slowly on a busy computer.
test("a relay that is killed at any moment neither loses Velm nor makes any", {
  timeout: 120_000,
}, async () => {
  const folder = await emptyFolder();
  let { url, relay } = await startRelayProgram(folder);
  // Reads the variable only when the test ends, so it stops the relay that was started last.
  onTestFinished(() => void relay.kill("SIGKILL"));
  const device = new PlainDevice(url);
  await openWallet({ zidure: { folder } });
  const wallet = b64u(randomBytes(32));
  let kills = 0;
  /** Asks until there is an answer. */
  const ask = async (name: string, body = {}): Promise<Reply> => {
    for (;;) {
      // A little after it was sent, so before, within or after the relay's work.
      if (kills < 5 && Math.random() < 0.2) setTimeout(() => relay.kill("SIGKILL"), Math.random() * 8);
      try {
        return await device.call(`POST /api/echo_velm/${name}`, { wallet, ...body });
      } catch {
        // A call can fail before the exit is noticed. If the relay has already gone, its exit
        // event won't come again, and waiting for it would never end.
        if (relay.exitCode === null && relay.signalCode === null) await once(relay, "exit");
        kills++;
        ({ url, relay } = await startRelayProgram(folder));
        device.relay = url;
      }
    }
  };
  const { keys } = (await device.call("GET /api/echo_velm/info")).body;
  const code = await topUpCode({ zidure: { folder } }, velm);
  while (kills < 5) {
    // Each round uses the same code. After the first it adds nothing, but still has to answer 200.
    expect((await ask("topup", { token: code })).status).toBe(200);
    const { blinded, signed } = blindCoins(keys, 777);
    const { sigs } = (await ask("withdraw", { blinded })).body;
    // Those whose answer was lost are spent when they come again.
    expect([200, 409]).toContain((await ask("deposit", { coins: signed(sigs) })).status);
    // 1000 - 777 leaves 223, and the deposit brings it back to 1000. A lost deposit would show as
    // 223, one counted twice as 1777.
    expect((await ask("balance")).body).toEqual({ balance: velm });
  }
});
