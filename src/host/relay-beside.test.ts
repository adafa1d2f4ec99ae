import { once } from "node:events";
import { createServer } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { emptyFolder } from "#test/folder.ts";
import { startRelay } from "./relay-beside.ts";

test("a start at login goes on while its relay can't, which comes as soon as it can", async () => {
  vi.stubEnv("XDG_DATA_HOME", await emptyFolder());
  onTestFinished(() => void vi.unstubAllEnvs());
  const other = createServer((socket) => socket.destroy()).listen(0, "127.0.0.1");
  await once(other, "listening");
  const url = `http://127.0.0.1:${(other.address() as { port: number }).port}`;
  const stop = await startRelay(url, () => {}, { unattended: true });
  onTestFinished(async () => void (await stop()));
  other.close();
  const answers = () =>
    fetch(`${url}/api/health`).then(
      ({ ok }) => ok,
      () => false,
    );
  await expect.poll(answers, { timeout: 30_000 }).toBe(true);
}, 40_000);
