/** The tabs of the home, in their order. */
export const tabs = { chats: 0, calls: 1, echoes: 2, data: 3, shop: 4 } as const;
export type Tab = (typeof tabs)[keyof typeof tabs];
