import type { Phone } from "../phone.ts";

/** Puts phones into the same network at home, whatever networks this machine has. */
export function inOneNetwork(...phones: Phone[]): void {
  for (const { platform } of phones) {
    const { connect } = platform.net;
    platform.net.interfaces = async () => [{ name: "wlan0", addresses: ["fe80::1", "192.168.7.7"] }];
    platform.net.connect = (to) => connect({ ...to, address: "127.0.0.1" });
  }
}
