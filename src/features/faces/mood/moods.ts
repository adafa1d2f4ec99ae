import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import type { Conversation } from "#records/conversation.ts";
import { type MmRef, selfIdentity } from "#records/media/mm-ref.ts";
import type { MmExpr } from "../packs/mm-expr.ts";
import type { MmTemplate } from "../packs/mm-pack.ts";

/** For how many minutes a person's picture shows their last reaction. */
const moodLasts = 15;

export interface MmMood {
  readonly reaction: MmRef;
  readonly noted: number;
}

/** What is drawn in the place of somebody's picture. */
export interface ShownMood {
  readonly template: MmTemplate & { readonly expr: readonly MmExpr[] };
  /** The file with their face. */
  readonly face: string;
}

/** In what mood people were when they last reacted with their own faces. */
export class Moods extends Family {
  readonly #moods = this.untilLock(new Map<string, MmMood>());

  override chatDeleted({ contact: { accountId } }: Conversation): void {
    if (accountId) this.#moods.delete(accountId);
  }

  noteMood(account: string, reaction: MmRef): void {
    if (reaction.identity !== selfIdentity) return;
    this.#moods.set(account, { reaction, noted: this.app.clock.now() });
    this.app.changed();
  }

  /** Nothing for somebody who has shown none lately, or whose face or pack isn't here. */
  mmMoodFor(account: string | undefined): ShownMood | undefined {
    const { clock, faces } = this.app;
    const mood = account === undefined ? undefined : this.#moods.get(account);
    if (account === undefined || !mood) return undefined;
    // A clock that is set right may go back a little.
    const age = Math.abs(clock.now() - mood.noted);
    if (age >= moodLasts * minute) {
      // For good, or a clock that is set back would bring it up again.
      this.#moods.delete(account);
      return undefined;
    }
    const { packId, templateId } = mood.reaction;
    const template = faces.packs.mmPack(packId)?.templates.find(({ id }) => id === templateId);
    const face = faces.cards.pathOf(account);
    return template && hasExpr(template) && face ? { template, face } : undefined;
  }
}

function hasExpr(template: MmTemplate): template is ShownMood["template"] {
  return template.expr !== undefined && template.expr.length > 0;
}
