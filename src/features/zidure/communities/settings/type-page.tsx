/*
 * Switches a community between open and Exclusive, after the user has confirmed what that means
 * for its posts. The choice stays on the page until then, and saving sends only `hidden` to the
 * community settings, which also refresh the standing anew when it has really turned.
 */
import { useState } from "react";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { ToolPage } from "../elements/tool-page.tsx";
import { TypeChoice } from "../elements/type-choice.tsx";
import styles from "./settings.module.css";
import { useOwnInfo, useSaving } from "./use-saving.ts";

const toExclusive = {
  icon: "lock",
  title: "Make it Exclusive?",
  body: "Posts here stop being readable outside the community, the ones already posted included. It is found only through your invite link or QR.",
  confirmLabel: "Save",
} as const;
const toOpen = {
  icon: "public",
  title: "Open it to all?",
  body: "Posts from now on can be read by anyone, Velmura included. Posts from before stay members-only. Joining still needs your approval.",
  confirmLabel: "Save",
} as const;

/** Who can find and read a community. */
export function TypePage({ community }: { community: string }) {
  const here = usePlace();
  const info = useOwnInfo(community);
  const [chosen, setChosen] = useState<boolean>();
  const isHidden = info !== undefined && CommunityInfo.isHidden(info);
  // A choice of false must count too, so that an Exclusive community can be opened; only undefined
  // falls back to the stored type.
  const hidden = chosen ?? isHidden;
  const save = useSaving(async () => {
    // The question follows the new type, not the present one. False tells `useSaving` to stay on
    // the page without any notice, with the choice kept.
    if (!(await velmuraConfirm(here, hidden ? toExclusive : toOpen))) return false;
    return here.app.zidure.communities.settings.updateSettings(community, { hidden });
  });
  if (!info) return <ToolPage title="Community Type">{null}</ToolPage>;
  return (
    <ToolPage title="Community Type" dirty={hidden !== isHidden} saving={save.busy} onSave={save.run}>
      <div className={styles.page} inert={save.busy}>
        <TypeChoice
          hidden={hidden}
          onChange={setChosen}
          testIds={{ open: "v4-type-open", hidden: "v4-type-isolated" }}
        />
      </div>
    </ToolPage>
  );
}
