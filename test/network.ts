import { syncBuiltinESMExports } from "node:module";
import os from "node:os";
import { onTestFinished, vi } from "vitest";

/** Plays the network in which this computer is. Begin with it, since what looks at the addresses does so on a timer of its own. */
export function ownAddresses(): { change(...addresses: string[]): void } {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const asked = vi.spyOn(os, "networkInterfaces");
  syncBuiltinESMExports();
  onTestFinished(() => {
    asked.mockRestore();
    syncBuiltinESMExports();
    vi.useRealTimers();
  });
  return {
    change(...addresses) {
      asked.mockReturnValue({ lan: addresses.map((address) => ({ address }) as os.NetworkInterfaceInfo) });
      vi.advanceTimersByTime(1000);
    },
  };
}
