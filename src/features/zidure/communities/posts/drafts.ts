import { Family } from "#core/family.ts";
import type { EchoDraft } from "../../state/v4-records.ts";

/** Posts that the user keeps for later, public ones and those for communities, the newest first. */
export class Drafts extends Family {
  get all(): readonly EchoDraft[] {
    return this.app.zidure.holdings.drafts.value;
  }

  /** One without any words isn't kept. */
  putDraft(draft: EchoDraft): void {
    const others = this.all.filter(({ id }) => id !== draft.id);
    const isEmpty = !draft.text.trim() && !draft.title.trim();
    this.#keep(isEmpty ? others : [draft, ...others]);
  }

  dropDraft(id: string): void {
    this.#keep(this.all.filter((draft) => draft.id !== id));
  }

  #keep(drafts: readonly EchoDraft[]): void {
    this.app.zidure.holdings.drafts.value = [...drafts];
    this.app.changed();
    this.app.zidure.v4Document.save();
  }
}
