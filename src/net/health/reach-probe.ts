import type { Build } from "#build";
import type { Platform } from "#platform/platform.ts";
import { ask } from "../exchange.ts";

export type ReachVerdict = "relayOk" | "relayDown" | "likelyBlocked" | "offline";

type Machine = Pick<Platform, "clock" | "http">;

/** Finds out why the relay can't be reached, by asking further and further away from it. */
export async function diagnose(
  machine: Machine,
  { hosts, connectivityChecks }: Pick<Build, "hosts" | "connectivityChecks">,
  relayUrl: string,
): Promise<ReachVerdict> {
  if (await answers(machine, healthOf(relayUrl), 6000)) return "relayOk";
  if (await answers(machine, `https://${hosts.web}/robots.txt`, 5000)) return "relayDown";
  for (const url of connectivityChecks) if (await answers(machine, url, 5000)) return "likelyBlocked";
  return "offline";
}

/** Milliseconds. */
export interface NetQualityReport {
  /** The first exchange. */
  cold: number;
  /** A usual one after it. */
  warm: number;
  /** How far the later ones lie apart. */
  spread: number;
}

/** Times four exchanges with the relay. Nothing when one of them fails. */
export async function measure(machine: Machine, relayUrl: string): Promise<NetQualityReport | undefined> {
  const times: number[] = [];
  for (let count = 0; count < 4; count++) {
    const begin = machine.clock.steady();
    if (!(await answers(machine, healthOf(relayUrl), 10_000))) return undefined;
    times.push(Math.round(machine.clock.steady() - begin));
  }
  const [cold = 0, ...later] = times;
  const [least = 0, warm = 0, most = 0] = later.sort((a, b) => a - b);
  return { cold, warm, spread: most - least };
}

function healthOf(relayUrl: string): string {
  return `${relayUrl.replace(/\/$/, "")}/api/health`;
}

async function answers({ clock, http }: Machine, url: string, limit: number): Promise<boolean> {
  try {
    // A client of its own, since a kept connection wouldn't show whether a new one can be made.
    const client = await http.client({});
    try {
      const { status } = await ask(client, clock, { method: "GET", url }, limit);
      return status >= 200 && status < 400;
    } finally {
      await client.close();
    }
  } catch {
    return false;
  }
}
