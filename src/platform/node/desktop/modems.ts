import type { SimRead, SimState } from "../../platform.ts";
import type { Machine } from "./machine.ts";

const service = "org.freedesktop.ModemManager1";
const modem = `${service}.Modem`;

type Facts = ReadonlyMap<string, unknown>;
type Objects = ReadonlyMap<string, ReadonlyMap<string, Facts>>;

/** What Linux knows of the SIM cards in this computer. */
export class Modems {
  constructor(private readonly machine: Machine) {}

  async present(): Promise<boolean> {
    return (await this.#all()).length > 0;
  }

  /** Of the first modem with a card. */
  async simState(): Promise<SimState | undefined> {
    const all = await this.#all();
    if (all.length === 0) return undefined;
    const found = all.find(({ hasSim }) => hasSim);
    return { present: found !== undefined, operator: found?.operator ?? "", country: "" };
  }

  async readSims(): Promise<SimRead> {
    const all = await this.#all();
    const numbers = all.map(({ carrier, number }, slot) => ({ slot, number, carrier }));
    return { state: "read", numbers };
  }

  async #all() {
    const objects = await this.machine.ask(async (machine) => {
      const [found] = await machine
        .bus("system", service, "/org/freedesktop/ModemManager1")
        .call("org.freedesktop.DBus.ObjectManager.GetManagedObjects");
      return found as Objects;
    });
    return [...(objects?.values() ?? [])].flatMap((faces) => {
      const own = faces.get(modem);
      const network = faces.get(`${modem}.Modem3gpp`);
      if (!own) return [];
      return {
        hasSim: textOf(own.get("Sim")).length > 1,
        number: textOf((own.get("OwnNumbers") as unknown[] | undefined)?.[0]).trim() || undefined,
        operator: textOf(network?.get("OperatorCode")),
        carrier: textOf(network?.get("OperatorName")).trim(),
      };
    });
  }
}

function textOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}
