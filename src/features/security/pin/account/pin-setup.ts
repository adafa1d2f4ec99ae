import type { AppState } from "#core/hall.ts";
import { openDevices } from "#features/devices/screen/open-devices.ts";
import { logError } from "#platform/log-error.ts";
import type { Words } from "#ui/language/lang.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { Place } from "#ui/over/place.ts";
import { appPin } from "../app-pin.ts";
import type { PinRefusal } from "./pin-change.ts";

/** The user chooses the PIN of the account, or types the one that was chosen on another device. */
type Task = "choose" | "upgrade" | "replace" | "confirm";

/** One way through the gate behind which this device has the PIN of its account. */
export class PinSetup {
  error: string | undefined;
  /** The last failure wasn't the user's doing. */
  #isHeldUp = false;
  /** Counts the PINs that were dealt with: the pad is empty after each. */
  round = 0;
  /** Typed once, and waiting to be typed again. */
  #first: string | undefined;
  #forgot = false;
  /** Whoever sits here has shown that the account is theirs. */
  #isOwner = false;
  /**
   * The task being saved. Saving changes the account's state, which must not switch the screen to another task
   * meanwhile.
   */
  #saving: Task | undefined;

  constructor(
    private readonly app: AppState,
    /** Whether whoever sits here may choose a PIN, which then opens the account. */
    private readonly mayChoose: () => Promise<boolean> = async () => true,
  ) {}

  get busy(): boolean {
    return this.#saving !== undefined;
  }

  /**
   * After a failure that wasn't their doing, the user may put the set-up off. Where anybody may have opened the account, they have to show first
   * that it is theirs.
   */
  get mayDefer(): boolean {
    const { mayBeAnybodys, pinMustChange } = this.app.accountPin;
    return this.#isHeldUp && !pinMustChange && (this.#isOwner || !mayBeAnybodys);
  }

  get task(): Task {
    const { accountPin, appLock } = this.app;
    if (this.#saving) return this.#saving;
    if (accountPin.pinMustChange) return "replace";
    if (accountPin.accountPinSet && !this.#forgot) return "confirm";
    return appLock.hasAppPin && appLock.pinDigits !== 6 ? "upgrade" : "choose";
  }

  get title(): string {
    const { task } = this;
    return task !== "confirm" && this.#first !== undefined ? "Enter it again" : titles[task];
  }

  get text(): string {
    return texts[this.task](this.app.program.platform.device.word);
  }

  async typed(pin: string): Promise<void> {
    if (this.busy) return;
    const { task } = this;
    if (task === "confirm" || pin === this.#first) return this.#save(task, pin);
    this.error = this.#first === undefined ? appPin.validate(pin) : "The two didn’t match. Choose it again.";
    this.#next(this.error === undefined ? pin : undefined);
  }

  /** For somebody who doesn't know the PIN that the account has. */
  forget(): void {
    this.#forgot = true;
    this.error = undefined;
    this.#next();
  }

  async #save(task: Task, pin: string): Promise<void> {
    const { accountPin, appLock, log } = this.app;
    const wasOpen = !appLock.appLockEnabled;
    const isFirst = !accountPin.accountPinSet;
    this.#saving = task;
    this.error = undefined;
    this.app.changed();
    if (task === "choose" || task === "upgrade") {
      this.#isOwner = await this.mayChoose();
      if (!this.#isOwner) {
        this.#saving = undefined;
        // The owner may have neither their finger nor the words at hand.
        this.#isHeldUp = true;
        return this.#next();
      }
    }
    const saving = task === "confirm" ? accountPin.confirmVelmuraPin(pin) : accountPin.setVelmuraPin(pin);
    const refusal = await saving.catch((error): PinRefusal => {
      logError(log, "pin_setup_fail", error);
      return { text: "Something went wrong. Try again.", kind: "failure" };
    });
    this.#saving = undefined;
    this.error = refusal?.text;
    this.#isHeldUp = refusal?.kind === "failure";
    // A snack rather than a text on this screen, which has closed by now.
    const here = new Place(this.app);
    if (!refusal && wasOpen && appLock.appLockEnabled) showVelmuraSnack(here, lockIsOn, { kind: "success" });
    else if (!refusal && task === "confirm") showVelmuraSnack(here, "Saved.", { kind: "success" });
    else if (!refusal) tellSaved(here, isFirst);
    this.#next();
  }

  #next(first?: string): void {
    this.#first = first;
    this.round++;
    this.app.changed();
  }
}

const titles: Record<Task, string> = {
  choose: "Choose your Velmura PIN",
  upgrade: "PINs are now 6 digits",
  replace: "Choose a new Velmura PIN",
  confirm: "Enter your Velmura PIN",
};

const texts: Record<Task, (device: string) => string> = {
  choose: (device) =>
    `Six digits of your own, not your ${device}’s passcode. They open Velmura, and a new ${device} asks for them with your 12 words, so your words alone can no longer take your account. Write it down, but never beside your 12 words.`,
  upgrade: (device) =>
    `One PIN opens Velmura and protects your account. Choose six digits: they replace your 4-digit PIN, and a new ${device} will ask for them with your 12 words.`,
  replace: (device) =>
    `You opened Velmura without your PIN. Choose a new one now: it replaces the old one, on this ${device} and for your account. Write it down, but never beside your 12 words.`,
  confirm: (device) =>
    `Your account has a Velmura PIN, set on another device. Type it once here: from now on it opens Velmura on this ${device} too.`,
};

const lockIsOn = "Saved. Velmura asks for it at each start, since others have accounts here.";

/** Long enough to read the names of several devices. */
const namesLast = 10_000;

/**
 * For somebody who has just chosen a PIN. Whoever did so because of somebody else may have forgotten that one's device. The account's first
 * one puts nobody out.
 */
export function tellSaved(here: Place, isFirst: boolean): void {
  const names = isFirst ? "" : otherDevices(here.app).join(", ");
  if (names === "") {
    showVelmuraSnack(here, savedNotice(here.app), { kind: "success" });
    return;
  }
  const words: Words = [
    "Saved. Your other devices get nothing new until this PIN is typed there: {0}.",
    names,
  ];
  const action = { label: "Linked devices", run: () => void openDevices(here) };
  showVelmuraSnack(here, words, { kind: "success", duration: namesLast, action });
}

/** The devices that the new PIN puts out until it is typed there. None while the account doesn't have it. */
function otherDevices({ accountPin, connection, devices, newWords }: AppState): string[] {
  if (accountPin.pinWaits || connection.isLeftOut || newWords.keysOutdated) return [];
  const others = devices.speaking.filter(({ device_id }) => device_id !== devices.deviceId);
  return others.map(({ device_id }) => devices.listedName(device_id) ?? "?");
}

function savedNotice({ accountPin, connection, newWords }: AppState): string {
  const { pinSettlesInSec, pinWaits } = accountPin;
  // From a device that was removed or has the former words, the account never takes it.
  if (!pinWaits || connection.isLeftOut || newWords.keysOutdated) return "Saved.";
  if (pinSettlesInSec <= 0)
    return "Saved. Your new PIN opens Velmura here now, and your account takes it once the relay can be reached.";
  const hours = Math.ceil(pinSettlesInSec / 3600);
  const when = hours <= 1 ? "within an hour" : `in ${hours} hours`;
  return `Saved. Your new PIN opens Velmura here now, and your account takes it ${when} (this device joined it recently).`;
}
