/*
 * Shows a sheet with the ways back into an account and follows the one that is tapped. Each row
 * closes the sheet with its own WayBack, which alreadyUse gets as the answer and turns into a
 * screen, an offer to return or the question of who is there. Two of the rows depend on what this
 * device has, so a new device may show just restoring and linking.
 */
import type { PageProps } from "#core/pages.ts";
import { AcceptanceLine } from "#features/legal/acceptance-line.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import styles from "./already-use.module.css";

/**
 * The dynamic import leaves the screen's code unloaded until it is asked for. The same goes for
 * the screen below.
 */
const RestoreScreen = lazyView(() => import("./restore-screen.tsx"), "RestoreScreen");
const LinkDeviceScreen = lazyView(
  () => import("#features/devices/link/link-device-screen.tsx"),
  "LinkDeviceScreen",
);

type WayBack = "restore" | "link" | "signIn" | "comeBack";

/** For those who have an account: asks where it is, and leads there. */
export async function alreadyUse(here: Place): Promise<void> {
  const { accounts, onboarding, pages, recovery, start } = here.app;
  const title = "I already use Velmura";
  // Looked up before the sheet opens, because the sheet takes the answer as a fixed prop and
  // doesn't ask again.
  const inKeyRing = await recovery.comingBack.look();
  const way = await showVelmuraSheet<WaysBackProps, WayBack>(here, WaysBack, { inKeyRing }, { title });
  // A sheet that is closed without a choice matches none of these branches, so nothing is accepted
  // and nothing opens. For restoring and linking, the terms are accepted before the screen opens.
  if (way === "restore" || way === "link") {
    onboarding.acceptEula();
    pages.open(way === "link" ? LinkDeviceScreen : RestoreScreen, {}, { layer: here.layer });
  }
  if (way === "comeBack") {
    onboarding.acceptEula();
    start.offerReturn();
  }
  if (way === "signIn") await accounts.askWhoIsThere();
}

interface WaysBackProps {
  /** The system's key ring can bring somebody back. */
  inKeyRing: boolean;
}

function WaysBack({ inKeyRing, close }: WaysBackProps & PageProps<WayBack>) {
  // The platform's word for the device goes into the titles below. Accounts that are here already
  // add the row for signing in, and an empty list leaves it out.
  const { word, hasAccounts } = useApp(({ accounts, program }) => ({
    word: program.platform.device.word,
    hasAccounts: accounts.accountsOnPhone.length > 0,
  }));
  return (
    <div className={styles.back}>
      <PanelRow
        icon="restore"
        title="Restore my account"
        subtitle="With the 12 words, the recovery code (its QR and seven-word key) or a passkey"
        onTap={() => close("restore")}
      />
      <PanelRow
        icon="devices"
        title="Link to my other device"
        subtitle="Same account on this device — scan from the one you use"
        onTap={() => close("link")}
      />
      {inKeyRing && (
        <PanelRow
          icon="fingerprint"
          title={`Come back on this ${word}`}
          subtitle="With your fingerprint or face, if you allowed that here before"
          onTap={() => close("comeBack")}
        />
      )}
      {hasAccounts && (
        <PanelRow
          icon="login"
          title={`Sign in to an account on this ${word}`}
          subtitle="With its Velmura PIN, the 12 words or the recovery code"
          onTap={() => close("signIn")}
        />
      )}
      <AcceptanceLine>{"Continuing accepts the {0} and {1} above."}</AcceptanceLine>
    </div>
  );
}
