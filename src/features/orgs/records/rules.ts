import { asText, readJsonObject } from "#core/json.ts";
import { orgSeal } from "#crypto/organisations/organisation-seal.ts";

/** What an organisation asks of its work accounts, as its service sends it. */
export type OrgRules = Readonly<Record<string, unknown>>;

const backupModes = ["none", "velmura_cloud", "own"] as const;
const backupRegions = ["in", "eu", "any"] as const;

/** Where backups go: nowhere, into the backup cloud, or into the organisation's own storage. */
export type OrgBackupMode = (typeof backupModes)[number];
export type OrgBackupRegion = (typeof backupRegions)[number];

/** The organisation's own storage for backups. */
export interface OrgBackupTarget {
  readonly endpoint: string;
  readonly bucket: string;
  readonly access: string;
  readonly secret: string;
  readonly [setting: string]: string;
}

export function backupModeOf({ backup }: OrgRules): OrgBackupMode {
  return backupModes.find((mode) => mode === backup) ?? "velmura_cloud";
}

export function backupRegionOf({ region }: OrgRules): OrgBackupRegion {
  return backupRegions.find((one) => one === region) ?? "any";
}

/** An archive is kept only in storage of the organisation's own. */
export function keepsArchive(rules: OrgRules): boolean {
  return rules.archive === true && backupModeOf(rules) === "own";
}

/** The longest time that messages may stay, in seconds; 0 when they may stay for ever. */
export function longestTimerOf({ disappear_s: seconds }: OrgRules): number {
  return typeof seconds === "number" && seconds > 0 ? Math.trunc(seconds) : 0;
}

/** A timer within the longest one. One that is off becomes that. */
export function capped(seconds: number, longest: number): number {
  return longest > 0 && (seconds <= 0 || seconds > longest) ? longest : seconds;
}

export function mayForwardOut(rules: OrgRules): boolean {
  return rules.forward_out !== false;
}

/** Nothing unless all is there that the storage is reached with. */
export function backupTargetOf(
  { bt }: OrgRules,
  dirKey: Uint8Array,
  org: string,
): OrgBackupTarget | undefined {
  const settings = readJsonObject(orgSeal.open(dirKey, org, "backup", asText(bt)) ?? "");
  if (!settings) return undefined;
  const target = Object.fromEntries(Object.entries(settings).map(([key, value]) => [key, String(value)]));
  const { access, bucket, endpoint, secret } = target;
  return access && bucket && endpoint && secret ? { ...target, access, bucket, endpoint, secret } : undefined;
}
