import type { OrgPerson } from "./person.ts";

/**
 * What an organisation has from one of its admins alone: somebody who can "run" it, the key to its people's "backups", or the one to the
 * "archive" of those who have left.
 */
const things = ["run", "backups", "archive"] as const;
export type OnlyThing = (typeof things)[number];

export function isOnlyThing(value: unknown): value is OnlyThing {
  return things.some((thing) => thing === value);
}

/** What would be lost with the one who has this mark. Whoever is alone there takes nothing from anybody. */
export function onlyWith(
  mark: string | undefined,
  { leftPeople, people }: Record<"leftPeople" | "people", readonly OrgPerson[]>,
): readonly OnlyThing[] {
  const others = people.filter((one) => one.mark !== mark);
  const admins = others.filter(({ role }) => role === "admin");
  if (people.find((one) => one.mark === mark)?.role !== "admin") return [];
  const hasKeyAlone = people.some((one) => one.mark === mark && one.wrapped) && !admins.some(isWrapped);
  const isLost: Record<OnlyThing, boolean> = {
    run: others.length > 0 && admins.length === 0,
    backups: hasKeyAlone && others.some(({ escrowed }) => escrowed),
    archive: hasKeyAlone && leftPeople.some(({ escrowed }) => escrowed),
  };
  return things.filter((thing) => isLost[thing]);
}

function isWrapped({ wrapped }: OrgPerson): boolean {
  return wrapped;
}
