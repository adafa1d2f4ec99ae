import { asObject, readJsonObject } from "#core/json.ts";
import type { Fields } from "../server/requests/calls.ts";
import type { Given } from "../server/requests/given.ts";
import { malformed } from "./fields.ts";

/** What holds in an organisation until an admin has signed rules. */
const startingRules = {
  backup: "velmura_cloud",
  region: "any",
  archive: false,
  disappear_s: 0,
  forward_out: true,
  lease_days: 14,
};

const longestTarget = 10_000;

/** The rules that somebody proposes, with nothing in them that isn't one. */
export function readRules(given: Given): Fields {
  const choice = (name: string, ...choices: string[]) => given.oneOf(name, choices) ?? refuse(name);
  const lease = given.whole("lease_days");
  const target = given.maybeText("bt", longestTarget);
  return {
    backup: choice("backup", "none", "velmura_cloud", "own"),
    region: choice("region", "any", "eu", "in"),
    archive: given.flag("archive"),
    disappear_s: given.whole("disappear_s"),
    forward_out: given.flag("forward_out"),
    lease_days: lease >= 1 && lease <= 365 ? lease : refuse("lease_days"),
    ...(target && { bt: target }),
  };
}

/** The rules in force, and whether an admin has signed them. */
export function rulesOf(policy: string | null): { policy: Fields } | { preset: Fields } {
  const signed = policy === null ? undefined : readJsonObject(policy);
  return signed ? { policy: signed as Fields } : { preset: startingRules };
}

export function keepsArchive(policy: string | null): boolean {
  const rules = policy === null ? undefined : asObject(readJsonObject(policy));
  return rules?.archive === true && rules.backup === "own";
}

function refuse(field: string): never {
  throw malformed(field);
}
