/*
 * Shows a community's invite link as a QR code and as text, and makes a new one on request. The
 * page holds no copy of the link: it reads the value from the app's invites and turns it into a
 * link at each render. Making a link goes through the same invites, so the page shows whatever
 * they then hold.
 */
import { useApp } from "#ui/app-scope.tsx";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { VelmuraQr } from "#ui/elements/codes/velmura-qr.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { V4CapsuleButton } from "../../elements/forms/v4-buttons.tsx";
import { useFresh } from "../../elements/pages/use-fresh.ts";
import { ToolPage } from "../elements/tool-page.tsx";
import { communityLink } from "../joining/community-link.ts";
import styles from "./tools.module.css";

/** The link by which others find a community and ask to join. It can be shown in the run in which it was made. */
export function InviteLink({ community }: { community: string }) {
  const here = usePlace();
  const { invites } = here.app.zidure.communities;
  const value = useApp(() => invites.linkOf(community));
  useFresh(() => invites.checkLink(community));
  // Without a value there is no link: the QR code, the text and the copy button are left out, and
  // the other button reads "Make an invite link".
  const link = value && communityLink.of(value);
  // The guard is needed because the action exists even when there is no link to copy.
  const copy = useAction(() => link && here.app.program.platform.desk.copy(link));
  // Just the error is taken from the answer. The new link itself reaches the page through linkOf.
  const make = useAction(async () => tellOutcome(here, (await invites.newInvite(community)).error));
  return (
    <ToolPage title="Invite link">
      <div className={styles.page}>
        <Text as="p" className={styles.about}>
          Anyone with the link can find this community and ask to join. A new link ends the old one.
        </Text>
        {link && (
          <div className={styles.code}>
            <VelmuraQr data={link} size={200} testId="v4-invite-qr" />
            <Text verbatim selectable className={styles.link} data-testid="v4-invite-link">
              {link}
            </Text>
            <TextButton label="Copy" icon="contentCopy" onPressed={copy.run} />
          </div>
        )}
        <div className={styles.centred}>
          <V4CapsuleButton
            label={link ? "Make a new link" : "Make an invite link"}
            busy={make.busy}
            onPressed={make.run}
            testId="v4-invite-make"
          />
        </div>
      </div>
    </ToolPage>
  );
}
