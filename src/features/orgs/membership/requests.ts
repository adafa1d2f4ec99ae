import { type OrgCaller, orgStatements } from "#crypto/organisations/organisation-statements.ts";
import { unb64u } from "#crypto/primitives/encoding.ts";
import { pathOf } from "#net/address.ts";

/** A member who signs what they ask of their organisation. */
export interface OrgSigner extends OrgCaller {
  sign(text: string): string;
}

export interface OrgRequest {
  readonly path: string;
  readonly body: object;
  /** The statuses of success, where the usual ones don't do. */
  readonly ok?: readonly number[];
  /** For a long answer, which may take its time on a slow line. */
  readonly limit?: "paced";
}

export interface OrgCode {
  readonly h: string;
  readonly role: "restore";
  /** The mark of the member whom it brings back. */
  readonly for: string;
  readonly key: string;
}

/** All that members ask of their organisation's service, each signed by them. */
export const orgRequests = {
  create: (
    by: OrgSigner,
    { entry, label, name, sector }: Record<"entry" | "label" | "name" | "sector", string>,
  ) => ({
    path: "/api/org",
    body: {
      id: by.org,
      name,
      sector,
      mark: by.mark,
      label,
      entry,
      ...signedDay(by, orgStatements.createMessage(by, name, sector)),
    },
    ok: [201],
  }),

  join: (by: OrgSigner, hash: string, entry: string) => ({
    path: pathOf`/api/org/${by.org}/join`,
    body: { mark: by.mark, hash, entry, ...signedDay(by, orgStatements.joinMessage(by, hash)) },
  }),

  directory: (by: OrgSigner) => ({
    path: pathOf`/api/org/${by.org}/directory`,
    body: { mark: by.mark, ...signedDay(by, orgStatements.dirMessage(by)) },
    limit: "paced" as const,
  }),

  box: (by: OrgSigner, box: string) => ({
    path: pathOf`/api/org/${by.org}/box`,
    body: { mark: by.mark, box, sig: by.sign(orgStatements.boxMessage(by.org, by.mark, box)) },
  }),

  backupKey: (by: OrgSigner, pub: string) => ({
    path: pathOf`/api/org/${by.org}/backup_key`,
    body: { by: by.mark, pub, sig: by.sign(orgStatements.bkeyMessage(by.org, by.mark, pub)) },
  }),

  /** By the marks of the admins to whom the backup key is handed. */
  keyWraps: (by: OrgSigner, wraps: ReadonlyMap<string, string>) => ({
    path: pathOf`/api/org/${by.org}/backup_wraps`,
    body: {
      by: by.mark,
      wraps: [...wraps].map(([m, w]) => ({ m, w })),
      ...signedDay(by, orgStatements.bwrapMessage(by, wraps)),
    },
  }),

  escrow: (by: OrgSigner, escrow: string) => ({
    path: pathOf`/api/org/${by.org}/escrow`,
    body: { mark: by.mark, escrow, ...signedDay(by, orgStatements.escrowMessage(by, unb64u(escrow))) },
  }),

  codes: (by: OrgSigner, codes: readonly OrgCode[]) => ({
    path: pathOf`/api/org/${by.org}/codes`,
    body: {
      op: "make",
      by: by.mark,
      codes,
      ...signedDay(
        by,
        orgStatements.codesMessage(
          by,
          codes.map(({ h }) => h),
        ),
      ),
    },
  }),

  offboard: (by: OrgSigner, member: string) => ({
    path: pathOf`/api/org/${by.org}/offboard`,
    body: { by: by.mark, member, ...signedDay(by, orgStatements.offMessage(by, member)) },
  }),

  policy: (by: OrgSigner, policy: string) => ({
    path: pathOf`/api/org/${by.org}/policy`,
    body: { by: by.mark, policy, ...signedDay(by, orgStatements.policyMessage(by, policy)) },
  }),

  act: (by: OrgSigner, act: string, state: "declined" | "done") => ({
    path: pathOf`/api/org/${by.org}/acts/${act}`,
    body: { by: by.mark, state, ...signedDay(by, orgStatements.actMessage(by.org, act, state, by.day)) },
  }),

  portal: (by: OrgSigner, { box, code, eph, origin }: Record<"box" | "code" | "eph" | "origin", string>) => ({
    path: pathOf`/api/org/${by.org}/portal`,
    body: {
      code,
      by: by.mark,
      box,
      eph,
      ...signedDay(by, orgStatements.portalMessage(by.org, code, origin, by.day)),
    },
  }),
} satisfies Record<string, (by: OrgSigner, ...more: never[]) => OrgRequest>;

/** What the account's relay is told when a member leaves, beside the account's own token. */
export function leaveBody(by: OrgSigner, account: string): object {
  return { mark: by.mark, ...signedDay(by, orgStatements.leaveMessage(by, account)) };
}

function signedDay({ day, sign }: OrgSigner, text: string): { day: string; sig: string } {
  return { day, sig: sign(text) };
}
