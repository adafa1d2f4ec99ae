import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack, tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useMenu } from "#ui/over/popups/popup-menu.tsx";
import { useAction } from "#ui/use-action.ts";
import { v4MenuItem } from "../elements/menu-item.ts";
import styles from "./thread.module.css";
import type { ThreadNode } from "./thread-node.ts";
import type { ThreadCommentActions } from "./thread-page.tsx";

interface ReplyMenuProps<Node> {
  node: Node;
  actions: ThreadCommentActions<Node> | undefined;
}

/** Further things to do with a reply. There are none for one that was removed. */
export function ReplyMenu<Node extends ThreadNode>({ node, actions }: ReplyMenuProps<Node>) {
  const here = usePlace();
  const menu = useMenu();
  const testId = (name: string) => ({ testId: `thread-comment-${name}-${node.id}` });

  async function remove({ remove }: ThreadCommentActions<Node>): Promise<void> {
    const { mine } = node;
    const confirmed = await velmuraConfirm(here, {
      icon: "deleteOutline",
      title: mine ? "Delete this reply?" : "Remove this reply?",
      body: mine ? "It is removed for everyone, for good." : "It is taken down for everyone.",
      confirmLabel: mine ? "Delete" : "Remove",
      danger: true,
    });
    if (!confirmed || here.gone) return;
    tellOutcome(here, await remove(node), mine ? "Reply deleted" : "Reply removed");
  }

  const { run } = useAction(async (below: HTMLElement) => {
    const entries = [
      v4MenuItem("copy", "contentCopy", "Copy text", testId("copy")),
      ...(actions?.canRemove(node)
        ? [v4MenuItem("delete", "deleteOutline", "Delete", { danger: true, ...testId("delete") })]
        : []),
      ...(node.mine || !actions
        ? []
        : [v4MenuItem("report", "flagOutlined", "Report", { danger: true, ...testId("report") })]),
    ];
    const chosen = await menu(below, { name: "More", entries });
    if (here.gone) return;
    if (chosen === "copy") {
      await here.app.program.platform.desk.copy(node.body.trim());
      showVelmuraSnack(here, "Copied", { kind: "success" });
    }
    if (chosen === "delete" && actions) await remove(actions);
    if (chosen === "report") await actions?.report(node);
  });

  if (node.removed) return null;
  return (
    <IconButton
      icon="moreHoriz"
      size={18}
      className={styles.more}
      label="More"
      data-testid={`thread-comment-more-${node.id}`}
      onClick={({ currentTarget }) => run(currentTarget)}
    />
  );
}
