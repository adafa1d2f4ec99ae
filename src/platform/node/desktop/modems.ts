import type { SimRead, SimState } from "../../platform.ts";
import type { Machine, Way } from "./machine.ts";

const service = "org.freedesktop.ModemManager1";
const modem = `${service}.Modem`;

type Facts = ReadonlyMap<string, unknown>;
type Objects = ReadonlyMap<string, ReadonlyMap<string, Facts>>;

/** From this state on, a modem knows its SIM card. */
const disabled = 3;
/** Why a modem has failed that has no card. */
const simMissing = 2;

const findModems = async (machine: Machine) => {
  const [objects] = await machine
    .bus("system", service, "/org/freedesktop/ModemManager1")
    .call("org.freedesktop.DBus.ObjectManager.GetManagedObjects");
  return [...(objects as Objects).values()].flatMap((faces) => {
    const own = faces.get(modem);
    if (!own) return [];
    const sim = textOf(own.get("Sim"));
    return {
      sim: sim.length > 1 ? sim : undefined,
      isSettled: Number(own.get("State")) >= disabled || own.get("StateFailedReason") === simMissing,
      number: textOf((own.get("OwnNumbers") as unknown[] | undefined)?.[0]).trim() || undefined,
      carrier: textOf(faces.get(`${modem}.Modem3gpp`)?.get("OperatorName")).trim(),
    };
  });
};

/** Of the first modem with a card. Abroad, the network is another than the card's own. */
const findSim: Way<SimState> = async (machine) => {
  const all = await findModems(machine);
  const found = all.find(({ sim }) => sim);
  if (all.length === 0 || !(found ? found.isSettled : all.every(({ isSettled }) => isSettled)))
    return undefined;
  if (!found?.sim) return { present: false, operator: "", country: "" };
  const operator = textOf(
    await machine.bus("system", service, found.sim).get(`${service}.Sim.OperatorIdentifier`),
  );
  return operator ? { present: true, operator, country: "" } : undefined;
};

/** What Linux knows of the SIM cards in this computer. */
export class Modems {
  constructor(private readonly machine: Machine) {}

  async present(): Promise<boolean> {
    return ((await this.machine.ask(findModems)) ?? []).length > 0;
  }

  simState(): Promise<SimState | undefined> {
    return this.machine.ask(findSim);
  }

  async readSims(): Promise<SimRead> {
    const all = (await this.machine.ask(findModems)) ?? [];
    const numbers = all.map(({ carrier, number }, slot) => ({ slot, number, carrier }));
    return { state: "read", numbers };
  }
}

function textOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}
