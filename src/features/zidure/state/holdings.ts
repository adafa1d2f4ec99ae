import { asInteger, asMap, asObject, asText } from "#core/json.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import { mostFlashbacks } from "#records/zidure/public-post.ts";
import { refundOf } from "../communities/payments/refunds.ts";
import { renewalOf } from "../communities/payments/renewals.ts";
import { Keeper, type KeptForm } from "./kept-document.ts";
import { entriesOf, mapOf, textSet } from "./kept-forms.ts";
import { allEntries, allIntegers, allRecords, allTexts } from "./merging-forms.ts";
import { type EchoFocus, flashbackOf, focusOf, savedPostOf } from "./v4-records.ts";

const communities: KeptForm<Map<string, Membership>> = {
  empty: () => new Map(),
  take: (stored, present, { replace }) => {
    const all = new Map(present);
    for (const one of entriesOf(stored, Membership.fromJson)) {
      const known = all.get(one.id);
      if (known && !replace) Membership.addKeysOf(known, one);
      else all.set(one.id, one);
    }
    return all;
  },
  write: (all) => Array.from(all.values(), Membership.toJson),
};

/** Codes that were made for each community, by their digests. */
const codes: KeptForm<Map<string, ReadonlyMap<string, string>>> = {
  empty: () => new Map(),
  take: (stored, present) => {
    const all = new Map(present);
    for (const [community, made] of asMap(stored, asObject))
      all.set(community, new Map([...asMap(made, asText), ...(all.get(community) ?? [])]));
    return all;
  },
  write: (all) => {
    const entries = [...all].map(([community, made]) => [community, Object.fromEntries(made)]);
    return entries.length > 0 ? Object.fromEntries(entries) : undefined;
  },
};

const flashbacks = allRecords((one) => one.id, flashbackOf);

/**
 * What the user has in public and can't get back: their communities' keys, saved posts. The features that
 * these belong to change them; here they outlive starts, and come together from several devices.
 */
export class Holdings extends Keeper {
  readonly saved = this.document.keep(
    "saved",
    allRecords((one) => one.key, savedPostOf),
  );
  readonly focus = this.document.keep<EchoFocus[]>("focus", {
    empty: () => [],
    take: (stored, present, { replace }) => {
      if (stored === undefined) return this.#withLoose(present);
      const all = [...present];
      for (const one of entriesOf(stored, focusOf)) {
        const at = all.findIndex(({ id }) => id === one.id);
        const known = all[at];
        if (known) all[at] = joined(known, one, { renames: replace });
        else all.push(one);
      }
      return all;
    },
    write: (all) => all,
  });
  readonly mutedMarks = this.document.keep("muted_m", allTexts());
  /** What the user follows or has followed, by its id. */
  readonly followed = this.document.keep("followed", allTexts());
  /** Communities that have seen a mark of the user's, also those that they have left or only asked. */
  readonly marksShown = this.document.keep("marks_shown", allTexts());
  /** The user is told that only this device has it. */
  readonly search = this.document.keep("search", textSet);
  readonly notesGone = this.document.keep("notes_gone", allTexts({ most: 2000 }));
  readonly alerts = this.document.keep("alerts", allEntries(asText));
  readonly communities = this.document.keep("communities", communities);
  /** What communities owe the user. */
  readonly refunds = this.document.keep(
    "refunds_due",
    allRecords((one) => one.community, refundOf),
  );
  /** Tries to get more time in a community that nobody has answered, by its id and what was given for it. */
  readonly renewals = this.document.keep("renewals", mapOf(renewalOf));
  readonly codes = this.document.keep("codes", codes);
  readonly flashSeen = this.document.keep("flash_seen", allIntegers);
  readonly flashbacks = this.document.keep("flashbacks", {
    ...flashbacks,
    take: (stored, present, how) =>
      flashbacks
        .take(stored, present, how)
        .sort((one, other) => (asInteger(other.created) ?? 0) - (asInteger(one.created) ?? 0))
        .slice(0, mostFlashbacks),
  });

  /** Earlier versions had no collections: what they saved is gathered in one. */
  #withLoose(present: readonly EchoFocus[]): EchoFocus[] {
    const kept = new Set(present.flatMap(({ keys }) => keys));
    const keys = this.saved.value.map(({ key }) => key).filter((key) => !kept.has(key));
    if (keys.length === 0) return [...present];
    const first = present.find(({ id }) => id === "saved");
    const rest = present.filter((one) => one !== first);
    const saved = first ?? { id: "saved", name: "Saved", at: this.app.clock.now(), keys: [] };
    return [...rest, { ...saved, keys: [...saved.keys, ...keys] }];
  }
}

function joined(known: EchoFocus, other: EchoFocus, { renames }: { renames: boolean }): EchoFocus {
  const keys = [...new Set([...known.keys, ...other.keys])];
  return { ...known, keys, name: renames ? other.name : known.name };
}
