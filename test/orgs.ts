import { sealMedia } from "#crypto/media/media.ts";
import { orgLabels, orgSeal } from "#crypto/organisations/organisation-seal.ts";
import { fromBase64, toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { concatBytes, type KeyPair, sha256 } from "#crypto/primitives/primitives.ts";
import { newMembership, type OrgMembership } from "#features/orgs/records/membership.ts";
import type { OrgPerson } from "#features/orgs/records/person.ts";
import type { OrgRules } from "#features/orgs/records/rules.ts";
import { beginning } from "#storage/archive/container.ts";
import type { Phone } from "./phone.ts";

const id = "acme";
/** Shared by all members of "Acme". */
export const dirKey = sha256(utf8("Acme"));
/** Of the backups of its member "Bea", who has `mark`. */
export const archiveKey = toBase64(sha256(utf8("Bea")));

/** "Bea" as the directory lists her for admins, who have this pair. */
export function bea(mark: string, backup: KeyPair): OrgPerson {
  const escrow = orgSeal.sealX(fromBase64(archiveKey), backup.pub, orgLabels.escrow);
  return {
    mark,
    role: "member",
    label: "Bea",
    escrow,
    wrapped: false,
    escrowed: true,
    joinedAt: 0,
    leftAt: 0,
  };
}

/** A backup of hers with this header, written by any program that has her key. */
export async function backupWith(
  header: string,
  files: Uint8Array = new Uint8Array(20),
): Promise<Uint8Array> {
  const { blob: sealed } = await sealMedia(utf8(header), archiveKey);
  return concatBytes(beginning(sealed.length), sealed, files);
}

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
