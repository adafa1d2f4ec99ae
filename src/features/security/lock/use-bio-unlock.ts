import { useEffect, useEffectEvent, useRef, useState } from "react";
import type { AppState } from "#core/hall.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { useAction } from "#ui/use-action.ts";

export const staysClosed = "Couldn’t reopen your encrypted store. Try again.";

/** "weekly": there are biometrics, but this time the PIN is asked for, so that it isn't forgotten. */
type Offer = "none" | "offered" | "weekly";

export interface BioUnlock {
  readonly offer: Offer;
  readonly busy: boolean;
  unlock(): void;
  /** Lets in somebody who has forgotten the PIN; they choose a new one next. */
  replacePin(): void;
}

interface Outcomes {
  tell(error: string | undefined): void;
  /** The PIN is forgotten, and only the words are left. */
  askWords(): void;
}

/** The lock's way in by face or finger. It prompts by itself, once, when the lock is shown. */
export function useBioUnlock({ tell, askWords }: Outcomes): BioUnlock {
  const app = useAppState();
  const wasPrompted = useRef(false);
  const [offer, setOffer] = useState<Offer>("none");

  const prompt = useAction(async (forgotPin: boolean) => {
    tell(undefined);
    const { biometrics } = await app.program.awake();
    if (forgotPin && !(await biometrics.hasBiometrics())) return askWords();
    const isOwner = await biometrics.authenticate(
      forgotPin ? "Forgot your Velmura PIN? Confirm it is you" : "Unlock Velmura",
    );
    // The system may have asked for hours, and the window rested meanwhile.
    const { accountPin, appLock } = await app.program.awake();
    if (isOwner) {
      if (!(await appLock.unlockByBiometrics())) tell(staysClosed);
      // A PIN that was changed elsewhere is typed next, or replaced by the words: it may be to keep out whoever has this finger.
      else if (forgotPin && !accountPin.isRefused) appLock.requirePinChange();
    } else if (forgotPin) {
      askWords();
      tell("Face ID / fingerprint did not match. Use your 12 words instead.");
    } else if (appLock.hasAppPin) tell("Couldn’t verify. Enter your Velmura PIN instead.");
    else tell("Couldn’t verify. Try again, or use your recovery phrase.");
  });

  const promptAtOnce = useEffectEvent(() => prompt.run(false));
  useEffect(() => {
    const left = new AbortController();
    async function begin(): Promise<void> {
      const found = await offerOf(app);
      setOffer(found);
      if (found !== "offered" || wasPrompted.current || !(await userIsThere(app, left.signal))) return;
      wasPrompted.current = true;
      await promptAtOnce();
    }
    app.aside("bio_offer_fail", begin());
    return () => left.abort();
  }, [app]);

  return { offer, busy: prompt.busy, unlock: () => prompt.run(false), replacePin: () => prompt.run(true) };
}

async function offerOf({ appLock, biometrics }: AppState): Promise<Offer> {
  if (!(await biometrics.hasBiometrics())) return "none";
  return appLock.hasAppPin && (await appLock.pinDueThisWeek()) ? "weekly" : "offered";
}

/** A browser refuses to prompt while the computer is locked or the window has no focus. */
async function userIsThere({ calls, log, program }: AppState, left: AbortSignal): Promise<boolean> {
  const { front } = program.platform;
  if (calls.keyguard.phoneLocked) {
    log("security", "bio_deferred", { why: "phone_locked" });
    await calls.keyguard.unlockPhone(left);
  }
  if (!front.inFront && !left.aborted) {
    await new Promise<void>((resume) => {
      const unfollow = front.follow(() => front.inFront && resume());
      left.addEventListener("abort", unfollow);
    });
  }
  return !left.aborted;
}
