import type { IconName } from "#ui/elements/icons/icon.tsx";

interface Sector {
  readonly name: string;
  readonly icon: IconName;
}

const enterprise: Sector = { name: "Enterprise", icon: "work" };

/** What kinds of organisations there are, in the order in which they are offered. */
export const sectors: Readonly<Record<string, Sector>> = {
  enterprise,
  healthcare: { name: "Healthcare", icon: "localHospital" },
  finance: { name: "Banking & Finance", icon: "accountBalance" },
  government: { name: "Government", icon: "gavel" },
  media: { name: "Media", icon: "newspaper" },
  ngo: { name: "NGO & Communities", icon: "volunteerActivism" },
  whitelabel: { name: "White Label", icon: "layers" },
};

export function isSector(code: string): boolean {
  return Object.hasOwn(sectors, code);
}

/** The sector with this code. One that a later version has added is shown as an enterprise. */
export function sectorOf(code: string): Sector {
  return (isSector(code) && sectors[code]) || enterprise;
}
