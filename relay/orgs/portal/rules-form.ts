/*
 * Draws an organisation's rules in a form and sends what is edited to the session as a proposal. A
 * call of show redraws the form, unless the same rules are drawn already or somebody has typed
 * since the last proposal went out. The stored secret is not put in its input; it is kept aside
 * and sent again when that input is left empty.
 */
import { byId, onSubmit } from "../../pages/page.ts";
import type { Rules, Session } from "./session.ts";

const hour = 3600;
const day = 24 * hour;
const timers = [0, hour, day, 7 * day, 30 * day, 90 * day, 365 * day];
const storageFields = ["endpoint", "bucket", "access", "secret"];

/** Shows the rules in force, and proposes others. */
export class RulesForm {
  readonly #form = byId<HTMLFormElement>("rules");
  /**
   * JSON of the rules last drawn. Clearing it makes the next draw happen even if the rules are the
   * same.
   */
  #shown = "";
  #changed = false;
  #waits = false;
  #secret = "";

  constructor(
    private readonly session: Session,
    proposed: () => Promise<void>,
  ) {
    this.#form.addEventListener("input", () => {
      this.#changed = true;
      this.#follow();
    });
    onSubmit(this.#form, async (fields) => {
      await this.#propose(fields);
      await proposed();
    });
  }

  /** What somebody is changing here stays, and so does what was proposed, while it `waits` for an admin. */
  show(rules: Rules, waits: boolean): void {
    // Rules that were declined would look as if they were in force.
    if (this.#waits && !waits) this.#shown = "";
    this.#waits = waits;
    const text = JSON.stringify(rules);
    if (text === this.#shown || this.#changed) return;
    this.#shown = text;
    const storage = this.session.storageOf(rules);
    const seconds = Number(rules.disappear_s) || 0;
    // A time that isn't in the list gets an option of its own, or the select couldn't show it:
    // 7200 lands between 3600 and 86400 and reads "after 2 hours". The Set drops it where it is
    // listed already.
    const choices = [...new Set([...timers, seconds])].sort((a, b) => a - b);
    const options = choices.map((one) => new Option(one ? `after ${lengthOf(one)}` : "never", `${one}`));
    this.#field("disappear_s").replaceChildren(...options);
    const secret = this.#field("secret");
    this.#secret = typeof storage.secret === "string" ? storage.secret : "";
    secret.value = "";
    secret.required = !this.#secret;
    secret.placeholder = this.#secret ? "unchanged" : "";

    for (const name of ["backup", "region", "lease_days"]) this.#field(name).value = `${rules[name] ?? ""}`;
    this.#field("disappear_s").value = `${seconds}`;
    for (const name of ["endpoint", "bucket", "access"]) this.#field(name).value = `${storage[name] ?? ""}`;
    this.#field("s3_region").value = `${storage.region ?? ""}`;
    this.#field("path_style").checked = storage.path_style !== "0";
    this.#field("forward_out").checked = rules.forward_out !== false;
    this.#field("archive").checked = rules.archive === true;
    // Setting values from code fires no input event, so the fieldsets have to be brought in line
    // here.
    this.#follow();
  }

  async #propose(fields: FormData): Promise<void> {
    const text = (name: string) => `${fields.get(name) ?? ""}`.trim();
    const isOwn = text("backup") === "own";
    const storage = Object.fromEntries(storageFields.map((name) => [name, text(name)]));
    const rules = {
      backup: text("backup"),
      region: text("region") || "any",
      archive: fields.has("archive"),
      disappear_s: Number(text("disappear_s")),
      lease_days: Number(text("lease_days")),
      forward_out: fields.has("forward_out"),
    };
    await this.session.propose(
      rules,
      isOwn
        ? {
            ...storage,
            secret: storage.secret || this.#secret,
            region: text("s3_region"),
            path_style: fields.has("path_style") ? "1" : "0",
          }
        : undefined,
    );
    // Reached only when the session took the proposal. After a failure the edits still count as
    // unsent, and show leaves them alone.
    this.#changed = false;
  }

  /** Only the fields of the chosen place are there, and count. */
  #follow(): void {
    for (const [id, backup] of [
      ["cloud", "velmura_cloud"],
      ["own", "own"],
    ] as const) {
      const fields = byId<HTMLFieldSetElement>(id);
      const isOther = this.#field("backup").value !== backup;
      fields.hidden = isOther;
      // Hiding alone would still send these fields and check the required ones.
      fields.disabled = isOther;
    }
  }

  #field(name: string): HTMLInputElement {
    return this.#form.elements.namedItem(name) as HTMLInputElement;
  }
}

function lengthOf(seconds: number): string {
  // The largest unit that divides evenly: 90000 gives "25 hours", 5400 gives "5400 seconds".
  const [size, unit] =
    seconds % day === 0 ? [day, "day"] : seconds % hour === 0 ? [hour, "hour"] : [1, "second"];
  const count = seconds / size;
  return `${count} ${unit}${count === 1 ? "" : "s"}`;
}
