/*
 * Shows an invite code in a sheet, to be scanned, read, copied or shared. showCode opens the sheet
 * with the code and its term in days; the sheet derives the link from the code and puts it into
 * both the QR code and the shared text. codeTerm words the term and is exported for use elsewhere
 * too.
 */
import { shareText } from "#features/media/saving/media-actions.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { VelmuraQr } from "#ui/elements/codes/velmura-qr.tsx";
import type { Words } from "#ui/language/lang.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { communityLink } from "../joining/community-link.ts";
import type { InviteCodeRow } from "../joining/invites.ts";
import styles from "./tools.module.css";

/** How long a code lets somebody in. */
export function codeTerm(days: number): Words {
  // 0 or less means that the code gives access without an end. 30 and 365 have whole phrases of
  // their own, and other numbers are filled in: 90 gives "For {0} days" with 90.
  if (days <= 0) return "No end date";
  if (days === 30) return "For 30 days";
  return days === 365 ? "For 365 days" : ["For {0} days", days];
}

/** Shows a code to somebody who stands beside the user, and lets them hand it on. */
export async function showCode(here: Place, community: string, { code, days }: InviteCodeRow): Promise<void> {
  // A row without a code opens nothing, and the caller isn't told.
  if (code) await showVelmuraSheet(here, CodeSheet, { community, code, days }, { title: "Invite code" });
}

interface CodeSheetProps {
  community: string;
  code: string;
  days: number;
}

function CodeSheet({ community, code, days }: CodeSheetProps) {
  const here = usePlace();
  const { program, zidure } = here.app;
  const link = communityLink.of(code);
  // Copies the bare code, without the link or the title that sharing adds.
  const copy = useAction(() => program.platform.desk.copy(code));
  const share = useAction(() => {
    // The handle is read when the user shares, not when the sheet opens. With "gardeners" the
    // title names :::gardeners, and the code and the link follow on lines of their own.
    const { handle = "" } = zidure.communities.memberships.mine.get(community)?.info ?? {};
    const title = program.lang.tx("Your invite code for :::{0} in Zidure on Velmura", handle);
    return shareText(here, `${title}\n${code}\n${link}`);
  });
  return (
    <div className={styles.sheet}>
      <VelmuraQr data={link} size={200} />
      <Text verbatim selectable as="p" className={styles.shownCode} data-testid="v4-code-shown">
        {code}
      </Text>
      <Text {...worded(codeTerm(days))} as="p" className={styles.quiet} />
      <VelmuraButtonBar fullWidth>
        <VelmuraButton label="Copy" icon="contentCopy" onPressed={copy.run} />
        <VelmuraButton label="Share" icon="share" kind="secondary" busy={share.busy} onPressed={share.run} />
      </VelmuraButtonBar>
    </div>
  );
}
