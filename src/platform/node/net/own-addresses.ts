import { BlockList, isIP } from "node:net";
import { networkInterfaces } from "node:os";
import { orNone } from "#core/or-none.ts";

/** In milliseconds. A look takes a tenth of one. */
const lookEvery = 1000;

/** Addresses that a computer gives itself. It has them without a network too. */
const selfGiven = new BlockList();
selfGiven.addSubnet("127.0.0.0", 8);
selfGiven.addSubnet("169.254.0.0", 16);
selfGiven.addAddress("::1", "ipv6");
selfGiven.addSubnet("fe80::", 10, "ipv6");

/**
 * The addresses that this computer has itself. They change when it comes into another network, and when a VPN comes up or ends, of which
 * systems have no common way to tell.
 */
export class OwnAddresses {
  #present = presentAddresses() ?? [];
  #lastSeen: string[] | undefined = this.#present;
  readonly #looks: NodeJS.Timeout;

  constructor(private readonly changed: () => void) {
    this.#looks = setInterval(() => this.#look(), lookEvery).unref();
  }

  /**
   * Whether this address is gone, and what is connected by it with it. Without any network it isn't yet: the same one may come back in a moment.
   * Addresses of IPv4 are also found in the form that IPv6 has for them.
   */
  hasLost(address: string): boolean {
    if (this.#present.every((one) => selfGiven.check(one, kindOf(one)))) return false;
    const present = new BlockList();
    for (const one of this.#present) present.addAddress(one, kindOf(one));
    return !present.check(address, kindOf(address));
  }

  stop(): void {
    clearInterval(this.#looks);
  }

  /** Wi-Fi has no address for a moment when it goes on to the next access point, and whatever is connected lives on. So it takes two looks. */
  #look(): void {
    const present = presentAddresses();
    const isLasting = String(present) === String(this.#lastSeen);
    this.#lastSeen = present;
    if (!present || !isLasting || String(present) === String(this.#present)) return;
    this.#present = present;
    this.changed();
  }
}

/** None where the system doesn't tell. */
function presentAddresses(): string[] | undefined {
  const found = orNone(networkInterfaces);
  return (
    found &&
    Object.values(found)
      .flatMap((addresses = []) => addresses.map(({ address }) => address))
      .sort()
  );
}

function kindOf(address: string): "ipv4" | "ipv6" {
  return isIP(address) === 6 ? "ipv6" : "ipv4";
}
