import { Family } from "#core/family.ts";
import type { LayerName } from "#core/layer-order.ts";
import type { Words } from "../../language/lang.ts";
import type { Place } from "../place.ts";

export type SnackKind = "success" | "error" | "info";

export interface Snack {
  readonly id: number;
  readonly message: Words;
  readonly kind: SnackKind;
  readonly action?: { readonly label: string; readonly run: () => void } | undefined;
  readonly layer: LayerName;
}

export interface SnackOptions {
  kind?: SnackKind;
  /** How long it stays, in milliseconds. */
  duration?: number;
  action?: Snack["action"];
}

export const snackLasts = 4000;

/** How long a notice takes to come and to go. */
export const snackMotion = 220;

/** Tells near the top of the window how something went that the user did. A newer notice takes the place of an older. */
export class Snacks extends Family {
  shown: Snack | undefined;
  /** It is on its way out. */
  leaving = false;
  #timer = { stop() {} };
  #lastId = 0;

  /** Above the pages of this layer, and so below whatever covers them: nothing is told over the lock. */
  showVelmuraSnack(
    message: Words,
    {
      kind = "info",
      duration = snackLasts,
      action,
      layer = "main",
    }: SnackOptions & { layer?: LayerName } = {},
  ): void {
    if (this.app.ended.aborted) {
      this.app.program.platform.log("ui", "notice_lost");
      return;
    }
    const snack = { id: ++this.#lastId, message, kind, action, layer };
    this.#timer.stop();
    this.shown = snack;
    this.leaving = false;
    this.app.changed();
    this.#showFor(snack, duration);
  }

  /** Shows a notice for a while. One that comes while nobody can see it has its time once somebody can. */
  #showFor(snack: Snack, duration: number): void {
    const { appLock, calls, clock, lifecycle } = this.app;
    const isOver = () => this.shown !== snack || this.leaving;
    const isCovered = () => (appLock.appLockEnabled && appLock.locked) || calls.screen.isOnScreen;
    const isSeen = () => !lifecycle.inBackground && !(snack.layer === "main" && isCovered());
    const begin = () => {
      if (!isOver()) this.#timer = clock.after(duration, () => this.dismiss(snack));
    };
    if (isSeen()) begin();
    else void this.app.until(() => isOver() || isSeen()).then(begin);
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

/** For views: the notice comes where they stand. */
export function showVelmuraSnack(here: Place, message: Words, options: SnackOptions = {}): void {
  here.app.snacks.showVelmuraSnack(message, { ...options, layer: here.layer });
}

/** Tells what an operation gave: its problem, also to whoever has left and takes it for done, or else that it worked. */
export function tellOutcome(here: Place, problem: Words | undefined, success?: Words): void {
  if (problem !== undefined) showVelmuraSnack(here, problem, { kind: "error" });
  else if (success !== undefined && !here.gone) showVelmuraSnack(here, success, { kind: "success" });
}
