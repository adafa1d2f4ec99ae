import { asInteger, asObjects, asText, asTexts, readJsonList } from "#core/json.ts";

/** Keys that the account had before it moved to new words, and what is still needed of them. */
export interface Former {
  /** The number of the move that ended them. */
  readonly seq: number;
  /** The public signing key, as base64. It names the entry. */
  readonly signing: string;
  /** The fingerprint by which the recovery pieces of their words are known. */
  readonly fp: string;
  /** Proves to a device which still has these keys that it was reported lost. */
  readonly lost: string;
  /** Proves to it that the account was deleted. */
  readonly deleted: string;
  /** The Zidure key, from which all their public keys come, as base64. */
  readonly echo: string;
  /** The secret from which the account's votes in polls came, as base64. */
  readonly ballot: string;
  /** The keys that open backups from then, first the one that the words make without a share. None on a device without words. */
  readonly backups: readonly string[];
  /** Every family has taken its part along to the new keys. */
  readonly done: boolean;
}

function decode(text = ""): Former[] {
  return asObjects(readJsonList(text)).flatMap((json) => {
    const signing = asText(json.signing);
    const echo = asText(json.echo);
    if (!signing || !echo) return [];
    return {
      seq: asInteger(json.seq) ?? 0,
      signing,
      echo,
      fp: asText(json.fp) ?? "",
      lost: asText(json.lost) ?? "",
      deleted: asText(json.deleted) ?? "",
      ballot: asText(json.ballot) ?? "",
      backups: asTexts(json.backups),
      done: json.done === true,
    };
  });
}

function encode(list: readonly Former[]): string | undefined {
  return list.length > 0 ? JSON.stringify(list) : undefined;
}

/** The former keys of all moves, the oldest first. */
export const Formers = { decode, encode };
