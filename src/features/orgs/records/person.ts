import { asInteger, asText, readJsonObject } from "#core/json.ts";
import { orgSeal } from "#crypto/organisations/organisation-seal.ts";
import type { OrgMembership } from "./membership.ts";

/** One of an organisation's people, as its directory tells of them. */
export interface OrgPerson {
  /** The mark by which the organisation knows them. */
  readonly mark: string;
  readonly role: string;
  /** What the organisation calls them. */
  readonly label?: string | undefined;
  readonly handle?: string | undefined;
  readonly accountId?: string | undefined;
  /** The mark that they have written into their own entry. */
  readonly entryMark?: string | undefined;
  readonly box?: string | undefined;
  readonly boxSig?: string | undefined;
  /** The key of their backups, sealed for the organisation. */
  readonly escrow?: string | undefined;
  /** An admin who has been given the organisation's backup key. */
  readonly wrapped: boolean;
  /** The organisation holds the key of their backups. */
  readonly escrowed: boolean;
  /** 0 for those who have left, or where the organisation doesn't say. */
  readonly joinedAt: number;
  /** 0 for those who are there. */
  readonly leftAt: number;
}

/** Whether the entry of a person names this mark. It is sealed with a key that only members have, so the service can't have made it up. */
export function isVouched({ entryMark, mark }: OrgPerson): boolean {
  return mark !== "" && entryMark === mark;
}

export function personName({ handle, label }: OrgPerson): string | undefined {
  return label || (handle && `:${handle}`);
}

/** Whether somebody else has the same name. Whoever comes back without their words is there twice, and only one of the two may go. */
export function sharesName(person: OrgPerson, people: readonly OrgPerson[]): boolean {
  const name = personName(person);
  return people.some((other) => other.mark !== person.mark && personName(other) === name);
}

type Item = Readonly<Record<string, unknown>>;
type Keys = Pick<OrgMembership, "dirKey" | "id">;

export function readPerson(item: Item, keys: Keys): OrgPerson {
  return {
    ...sealedPartOf(item, keys),
    role: asText(item.role) ?? "member",
    box: asText(item.box),
    boxSig: asText(item.box_sig),
    wrapped: item.wrapped === true,
    escrowed: item.escrowed === true,
    joinedAt: asInteger(item.joined) ?? 0,
    leftAt: 0,
  };
}

/** Somebody who isn't there any more. */
export function readFormerPerson(item: Item, keys: Keys): OrgPerson {
  const part = sealedPartOf(item, keys);
  return {
    ...part,
    role: "member",
    wrapped: false,
    escrowed: part.escrow !== undefined,
    joinedAt: 0,
    leftAt: asInteger(item.left) ?? 0,
  };
}

function sealedPartOf(item: Item, { dirKey, id }: Keys) {
  const open = (slot: "entry" | "label") => orgSeal.open(dirKey, id, slot, asText(item[slot]));
  const { a, h, m } = readJsonObject(open("entry") ?? "") ?? {};
  return {
    mark: asText(item.m) ?? "",
    label: open("label"),
    handle: asText(h),
    accountId: asText(a),
    entryMark: asText(m),
    escrow: asText(item.escrow),
  };
}
