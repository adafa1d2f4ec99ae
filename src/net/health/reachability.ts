import { logError } from "#platform/log-error.ts";
import type { Platform } from "#platform/platform.ts";
import { isLinkLocal } from "./network-guess.ts";

export type FailKind = "dns" | "reset" | "certificate" | "timeout" | "other";

/** What the user is told about the way to the relay. "closed": it answers, but has lost the account and takes no new ones. */
export type NetVerdict = "healthy" | "offline" | "interfered" | "unreachable" | "closed";

/** Each kind by the words in an error's text; the first that fits counts. */
const signs: [FailKind, string[]][] = [
  ["dns", ["failed host lookup", "errno = 7", "nodename nor servname"]],
  ["reset", ["connection reset", "software caused connection abort", "errno = 104", "errno = 103"]],
  ["certificate", ["certificate"]],
  ["timeout", ["timed out", "timeout"]],
];

/**
 * Networks within the computer, which have an address also while no cable is in. Others, such as a bridge, may be the computer's only way
 * out.
 */
const withinComputer =
  /^(docker|podman|cni|lxc|lxd|incus|br-|veth(?!ernet)|virbr|vmnet|vboxnet|vethernet \((default|wsl)|tailscale)/;

export function classify(text = ""): FailKind {
  const lower = text.toLowerCase();
  return signs.find(([, words]) => words.some((word) => lower.includes(word)))?.[0] ?? "other";
}

/** Remembers how the last attempts to reach the relay failed, and tells from it what ails the network. */
export class Reachability {
  #recent: FailKind[] = [];
  #dnsBypassWon = false;
  /** What the last error told. Each is followed by the end of its connection, which tells nothing. */
  lastFailure: FailKind | undefined;

  constructor(private readonly platform: Pick<Platform, "net" | "log">) {}

  noteFailure(text?: string): void {
    if (text !== undefined) this.lastFailure = classify(text);
    this.#recent = [...this.#recent, classify(text)].slice(-6);
  }

  noteJoined(): void {
    this.#recent = [];
    this.lastFailure = undefined;
    this.#dnsBypassWon = false;
  }

  /** The relay was reached by a known address, without DNS. */
  noteDnsBypassWin(): void {
    this.#dnsBypassWon = true;
  }

  verdict(joined: boolean, hasInterface: boolean): NetVerdict {
    if (joined) return "healthy";
    if (!hasInterface) return "offline";
    if (this.#recent.length < 3) return "healthy";
    const count = (kind: FailKind) => this.#recent.filter((one) => one === kind).length;
    const interfered = count("reset") >= 2 || (count("dns") >= 2 && this.#dnsBypassWon);
    return interfered ? "interfered" : "unreachable";
  }

  async hasInterface(): Promise<boolean> {
    const names = await this.#interfaceNames();
    return !names || names.some((name) => !withinComputer.test(name));
  }

  /** Whether every byte may cost the user something. */
  async onMeteredLink(): Promise<boolean> {
    const told = await this.platform.net.isMetered().catch(() => undefined);
    if (told !== undefined) return told;
    const names = (await this.#interfaceNames()) ?? [];
    // With virtual machines, a bridge often has the address of the wired network.
    return !names.some((name) => /^(wl|eth|en|br\d)/.test(name));
  }

  /** Nothing when the machine doesn't say. */
  async #interfaceNames(): Promise<string[] | undefined> {
    try {
      const found = await this.platform.net.interfaces();
      const leading = found.filter(({ addresses }) => addresses.some((address) => !isLinkLocal(address)));
      return leading.map(({ name }) => name.toLowerCase());
    } catch (error) {
      logError(this.platform.log, "reachability", error);
      return undefined;
    }
  }
}
