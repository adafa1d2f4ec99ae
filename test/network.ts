import type { LookupAddress } from "node:dns";
import dns from "node:dns/promises";
import { syncBuiltinESMExports } from "node:module";
import os from "node:os";
import { onTestFinished, vi } from "vitest";

/** Plays the network in which this computer is. Begin with it, since what looks at the addresses does so on a timer of its own. */
export function ownAddresses() {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const asked = vi.spyOn(os, "networkInterfaces");
  untilFinished(asked);
  return {
    change(...addresses: string[]) {
      asked.mockReturnValue({ lan: addresses.map((address) => ({ address }) as os.NetworkInterfaceInfo) });
      vi.advanceTimersByTime(2000);
    },
    /** As when Wi-Fi goes on to the next access point. */
    missForAMoment() {
      asked.mockReturnValueOnce({});
      vi.advanceTimersByTime(2000);
    },
  };
}

/** Plays the computer's name servers: by `mockResolvedValue`, they give the same addresses for every name. */
export function nameServers() {
  const asked = vi.spyOn(dns, "lookup") as unknown as ReturnType<
    typeof vi.fn<() => Promise<LookupAddress[]>>
  >;
  untilFinished(asked);
  return asked;
}

/** Whoever imports a function of Node's by name gets the played one too. */
function untilFinished(played: { mockRestore(): void }): void {
  syncBuiltinESMExports();
  onTestFinished(() => {
    played.mockRestore();
    syncBuiltinESMExports();
  });
}
