/** What pages of the server see of the app, and all they see. */
export const webGlobals = { qvDesktop: { isDesktop: true, platform: process.platform } };
