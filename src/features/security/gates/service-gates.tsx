/*
 * Three full pages for a user the relay turns away: from a closed region, from signing up on a
 * computer, and from a full beta. Each fills the same `BrandGate` with its words and ties the
 * button to one action, whose `busy` state goes to the gate while it runs.
 */
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { BrandGate } from "#ui/brand/brand-gate.tsx";
import { useAction } from "#ui/use-action.ts";
import { messageFor } from "./beta-full-message.ts";

/**
 * Shared by the two pages that follow a refused sign-up. The region page doesn't use it, since it
 * can also meet somebody who has an account.
 */
const nothingKept = "No account was made, and nothing about you was kept.";

export function RegionClosedScreen() {
  const { onboarding } = useAppState();
  const retry = useAction(() => onboarding.retryRegion());
  return (
    <BrandGate
      mascot="heart"
      title="Velmura is not available here"
      message="Velmura cannot be offered in the place you are connecting from right now. Your account, your chats and everything on this device are untouched. Velmura will work again when it is allowed here, or when you connect from somewhere it is."
      actionLabel="Try again"
      onAction={retry.run}
      busy={retry.busy}
      footnote="This is decided each time you connect, from the address you connect from. The address is not kept."
    />
  );
}

export function DesktopSignupClosedScreen() {
  const { accounts } = useAppState();
  const startAgain = useAction(() => accounts.startAgainAfterDesktopRefusal());
  return (
    <BrandGate
      mascot="heart"
      title="Start on your phone"
      message="In India, a new Velmura account is made on a phone: the law asks for a mobile number, and a number belongs to a phone. Create your account in Velmura on your phone, then link this computer to it. Already have an account? Restore it here with your 12 words, your recovery code or a passkey."
      actionLabel="Start again"
      onAction={startAgain.run}
      busy={startAgain.busy}
      footnote={nothingKept}
    />
  );
}

/** After "Add account" it covers the way back to the other accounts, so it has one of its own. */
export function BetaFullScreen() {
  const app = useAppState();
  // A missing cap becomes 0, which `messageFor` words without a number. A foreign host overrides
  // the cap in both title and message. `hasOthers` leaves out the current slot, which is the one
  // without a seat. When it is false, the spread adds nothing and the gate gets no button.
  const { cap, foreignHost, hasOthers } = useApp(({ accounts, connection, slot }) => ({
    cap: accounts.betaFullCap ?? 0,
    foreignHost: connection.foreignHost,
    hasOthers: accounts.accountsOnPhone.some((entry) => entry.slot !== slot),
  }));
  const choose = useAction(() => app.accounts.leaveWithoutSeat());
  return (
    <BrandGate
      mascot="heart"
      title={foreignHost === undefined ? "Velmura Beta is full" : "This relay takes nobody new"}
      message={messageFor(cap, foreignHost)}
      {...(hasOthers && { actionLabel: "Switch account", onAction: choose.run, busy: choose.busy })}
      footnote={nothingKept}
    />
  );
}
