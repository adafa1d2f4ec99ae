import { orgSeal } from "#crypto/organisations/organisation-seal.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { newMembership, type OrgMembership } from "#features/orgs/records/membership.ts";
import type { OrgRules } from "#features/orgs/records/rules.ts";
import type { Phone } from "./phone.ts";

const id = "acme";
/** Shared by all members of "Acme". */
const dirKey = sha256(utf8("Acme"));

/** Makes the account a work account of "Acme" that lives by these rules, as a refresh would leave it. */
export async function putUnderRules(
  { app, clock }: Phone,
  rules: OrgRules,
  more: Partial<OrgMembership> = {},
): Promise<void> {
  const joined = { id, name: "Acme", sector: "media", role: "member", dirKey };
  await app.orgs.keep({ ...newMembership(joined, clock.now()), rules, escrowed: true, ...more });
  app.orgs.orgChanged();
  await clock.settle();
}

/** The rules of an organisation that keeps backups in storage of its own. */
export function ownStorage(target: Record<string, string>): OrgRules {
  return { backup: "own", bt: orgSeal.seal(dirKey, id, "backup", JSON.stringify(target)) };
}
