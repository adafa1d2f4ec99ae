import type { SimNumber } from "#platform/platform.ts";
import type { Words } from "#ui/language/lang.ts";
import type { Slots } from "../findable-numbers.ts";

/** A number that the user could be found by. */
export interface FindableOption {
  readonly id: string;
  readonly label: Words;
  /** None where it can't be used. */
  readonly number?: string | undefined;
  readonly why?: string;
  readonly isSim: boolean;
}

/** The SIMs' numbers, then those that are findable already, then the one that was typed. Each number once. */
export function optionsOf(
  sims: readonly SimNumber[],
  published: Slots,
  typed: string | undefined,
  normalize: (text: string) => string | undefined,
): FindableOption[] {
  const options = [
    ...sims.map((sim) => simOption(sim, normalize)),
    ...published.flatMap((number) =>
      number ? { id: `saved:${number}`, label: "Findable now", number, isSim: false } : [],
    ),
    ...(typed ? [{ id: "typed", label: "Your number", number: typed, isSim: false }] : []),
  ];
  return options.filter((one) => !one.number || options.find(({ number }) => number === one.number) === one);
}

function simOption(
  { carrier, number: reported, slot }: SimNumber,
  normalize: (text: string) => string | undefined,
): FindableOption {
  const label: Words = carrier ? ["SIM {0} · {1}", slot + 1, carrier] : ["SIM {0}", slot + 1];
  const number = reported && normalize(reported);
  if (number) return { id: `sim${slot}`, label, number, isSim: true };
  const why = reported
    ? "This SIM reports its number without the digits needed to be sure of it, so it cannot be made findable from here."
    : "This SIM does not share its number with apps, so it cannot be made findable from here.";
  return { id: `sim${slot}`, label, why, isSim: true };
}

/** Further SIMs aren't offered until the user asks for them. */
export function waitingOf(options: readonly FindableOption[], chosen: readonly string[]): FindableOption[] {
  const sims = options.filter(({ isSim, number }) => isSim && number);
  return sims.slice(1).filter(({ number = "" }) => !chosen.includes(number));
}

/** A number that stays findable keeps its slot, and a new one takes a free slot. */
export function slotsFor(current: Slots, picked: readonly string[]): Slots {
  const fresh = picked.slice(0, 2).filter((number) => !current.includes(number));
  const [first, second] = current.map((number) =>
    number && picked.includes(number) ? number : fresh.shift(),
  );
  return [first, second];
}
