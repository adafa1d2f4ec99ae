/*
 * Builds the menu of a single reply and carries out what is picked in it. `entries` decides from
 * the node and `actions` what is offered, and `act` matches the same ids again, so the two have to
 * agree. Copying is done here, while deleting and reporting go to the callbacks in `actions`.
 */
import { copyText } from "#ui/copy-text.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { MenuButton } from "#ui/over/popups/menu-button.tsx";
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
  const testId = (name: string) => ({ testId: `thread-comment-${name}-${node.id}` });

  async function remove({ remove }: ThreadCommentActions<Node>): Promise<void> {
    // `mine` only chooses the words. Whether deleting is offered is up to `canRemove`, which may
    // also allow it for somebody else's reply.
    const { mine } = node;
    const confirmed = await velmuraConfirm(here, {
      icon: "deleteOutline",
      title: mine ? "Delete this reply?" : "Remove this reply?",
      body: mine ? "It is removed for everyone, for good." : "It is taken down for everyone.",
      confirmLabel: mine ? "Delete" : "Remove",
      danger: true,
    });
    if (!confirmed) return;
    tellOutcome(here, await remove(node), mine ? "Reply deleted" : "Reply removed");
  }

  // With `actions`, somebody else's reply that can't be removed gets copy and report; one's own
  // that can be removed gets copy and delete.
  const entries = () => [
    v4MenuItem("copy", "contentCopy", "Copy text", testId("copy")),
    ...(actions?.canRemove(node)
      ? [v4MenuItem("delete", "deleteOutline", "Delete", { danger: true, ...testId("delete") })]
      : []),
    ...(node.mine || !actions
      ? []
      : [v4MenuItem("report", "flagOutlined", "Report", { danger: true, ...testId("report") })]),
  ];

  async function act(chosen: string): Promise<void> {
    if (chosen === "copy") {
      await copyText(here, node.body.trim());
    }
    if (chosen === "delete" && actions) await remove(actions);
    if (chosen === "report") await actions?.report(node);
  }

  // This stands below `usePlace` so that the hook runs on each render, also once the reply is
  // removed.
  if (node.removed) return null;
  return (
    <MenuButton
      icon="moreHoriz"
      size={18}
      className={styles.more}
      entries={entries}
      onChosen={act}
      testId={`thread-comment-more-${node.id}`}
    />
  );
}
