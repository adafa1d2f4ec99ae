/*
 * Cancels a verification whose Claim never gets an answer, and checks that it fails and that its
 * connection to the bus goes away.
 */
import { expect, onTestFinished, test } from "vitest";
import { Desktop, hangs } from "#test/desktop.ts";
import { emptyFolder } from "#test/folder.ts";
import { LinuxFingerReader } from "./finger-reader.ts";

test("a reader that is claimed too late is free again, since nobody holds the connection any more", async () => {
  const service = "net.reactivated.Fprint";
  const desktop = await Desktop.start(await emptyFolder(), {
    system: {
      [`${service}.Manager`]: { GetDefaultDevice: () => ["o", "/device/0"] },
      [`${service}.Device`]: { Claim: hangs },
    },
  });
  onTestFinished(() => desktop.stop());
  const cancelled = new AbortController();
  const asked = new LinuxFingerReader(desktop.machine).verify(cancelled.signal, () => {});
  // The expectation is attached before the abort, so the rejection never goes unhandled.
  const outcome = expect(asked).rejects.toThrow();
  // Cancelling waits for the connection, so that there is one to close.
  await expect.poll(() => desktop.system.size).toBe(1);
  cancelled.abort();
  await outcome;
  await expect.poll(() => desktop.system.size).toBe(0);
});
