import type { Position } from "#records/cards/location.ts";
import { PlatformError } from "../../platform.ts";
import { type Machine, patiently } from "./machine.ts";

const service = "org.freedesktop.GeoClue2";
const client = `${service}.Client`;
const manager = `${service}.Manager`;
const set = "org.freedesktop.DBus.Properties.Set";

/** The id by which the service knows a program: the name of its entry in the menu. */
const ownId = "velmura";

/** As exact as the computer can. */
const exact = 8;

/** The first position may have to be asked for on the network. */
const longest = 20_000;

/** Where a Linux computer is, for whoever can't ask its browser. It is only looked for while somebody waits for it. */
export class GeoClue {
  /** All who ask meanwhile share one search: the service knows a program once, and would stop for all of them. */
  #search: Promise<Position | undefined> | undefined;

  constructor(private readonly machine: Machine) {}

  async position(): Promise<Position> {
    this.#search ??= this.machine.ask(patiently(longest, (_, signal) => this.#find(signal))).finally(() => {
      this.#search = undefined;
    });
    const found = await this.#search;
    if (!found) throw new PlatformError("not-available", "no position");
    return found;
  }

  async #find(signal: AbortSignal): Promise<Position | undefined> {
    const object = (path: unknown) => this.machine.bus("system", service, String(path));
    const [path] = await object("/org/freedesktop/GeoClue2/Manager").call(`${manager}.GetClient`);
    const own = object(path);
    await own.call(set, "ssv", client, "DesktopId", ["s", ownId]);
    await own.call(set, "ssv", client, "RequestedAccuracyLevel", ["u", exact]);
    const over = new AbortController();
    try {
      const place = await new Promise((resolve, reject) => {
        const end = () => reject(new PlatformError("not-available", "no position"));
        if (signal.aborted) return end();
        signal.addEventListener("abort", end, { signal: over.signal });
        const begin = async () => {
          const stop = await own.follow(`${client}.LocationUpdated`, (_, found) => resolve(found), end);
          if (over.signal.aborted) return stop();
          over.signal.addEventListener("abort", stop);
          await own.call(`${client}.Start`);
        };
        begin().catch(reject);
      });
      const [lat = Number.NaN, lon = Number.NaN] = await Promise.all(
        ["Latitude", "Longitude"].map(async (name) =>
          Number(await object(place).get(`${service}.Location.${name}`)),
        ),
      );
      return Number.isFinite(lat) && Number.isFinite(lon) ? { lat, lon } : undefined;
    } finally {
      over.abort();
      await own.call(`${client}.Stop`).catch(() => {});
    }
  }
}
