// The page runs under Trusted Types. Libraries that write HTML or start workers use this policy.
// It cleans nothing, so HTML from outside must be made safe before. Import it first.
interface TrustedTypes {
  createPolicy(name: string, rules: object): void;
}
const { trustedTypes } = window as Window & { trustedTypes?: TrustedTypes };
trustedTypes?.createPolicy('default', {
  createHTML: (html: string) => html,
  createScriptURL: (url: string) => (new URL(url, location.href).origin === location.origin ? url : null),
});
