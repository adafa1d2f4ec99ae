import type { SettingsPage } from "../frame/rows.ts";
import { NotificationsCard } from "../settings-cards.tsx";

export const notificationsPage: SettingsPage = { title: "Notifications", rows: [NotificationsCard] };
