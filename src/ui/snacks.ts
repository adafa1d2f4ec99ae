import { Family } from "../app/family.ts";

export type SnackKind = "success" | "error" | "info";

export interface Snack {
  readonly message: string;
  readonly kind: SnackKind;
  readonly action?: { readonly label: string; readonly run: () => void } | undefined;
}

interface SnackOptions {
  kind?: SnackKind;
  /** How long it stays, in milliseconds. */
  duration?: number;
  action?: Snack["action"];
}

/** How long a notice takes to come and to go. */
export const snackMotion = 220;

/** Tells at the top of the window how something went that the user did. A newer notice takes the place of an older. */
export class Snacks extends Family {
  shown: Snack | undefined;
  /** It is on its way out. */
  leaving = false;
  #timer = { stop() {} };

  showVelmuraSnack(message: string, { kind = "info", duration = 4000, action }: SnackOptions = {}): void {
    const snack = { message, kind, action };
    this.#timer.stop();
    this.shown = snack;
    this.leaving = false;
    this.#timer = this.app.clock.after(duration, () => this.dismiss(snack));
    this.app.changed();
  }

  dismiss(snack: Snack): void {
    if (this.shown !== snack || this.leaving) return;
    this.#timer.stop();
    this.leaving = true;
    this.#timer = this.app.clock.after(snackMotion, () => {
      this.shown = undefined;
      this.leaving = false;
      this.app.changed();
    });
    this.app.changed();
  }
}
