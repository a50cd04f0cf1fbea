/*
 * Runs discovery against a web held in memory, where a case is nothing but the pages that exist.
 * What comes out therefore shows which addresses were asked for and which answer won. An address
 * without a page answers 404, which discovery treats as a place to pass over, not as a lost
 * connection. The cases go from a service's own description to its authorization server, then to
 * pairs of endpoints on one site or two, and end with a very long address.
 */
import { expect, test } from "vitest";
import { discoverMcpScopes, readAuthorizationServer, readProtectedResource } from "./discovery";
import type { WebClient } from "./web";

const endpoint = "https://mcp.test/mcp/";
const auth = "https://auth.test";

/** A web of these JSON documents; an answer in quotes is a challenge. */
function webOf(pages: Record<string, object | string>): WebClient {
  return async ({ url }) => {
    // The address has to match a key to the letter, so a stray or missing slash in discovery shows
    // up as a 404.
    const page = pages[url];
    const headers = typeof page === "string" ? { "www-authenticate": page } : {};
    const status = typeof page === "object" ? 200 : 404;
    return { status, headers, text: JSON.stringify(page ?? "") };
  };
}

test("finds a service's description where it says, and where it always may be", async () => {
  const advertised = "https://mcp.test/about";
  const scopes = ["a b", ...Array.from({ length: 100 }, (_scope, index) => `s${index}`)];
  const about = { authorization_servers: ["http://plain.test", auth], scopes_supported: scopes };
  const challenge = `Bearer resource_metadata="${advertised}"`;
  const found = await readProtectedResource(
    endpoint,
    webOf({ [endpoint]: challenge, [advertised]: about }),
  );
  expect(found).toMatchObject({ authorizationServers: [auth], resource: endpoint });
  // "a b" is dropped for its space before the list is cut to 64, which leaves s0 to s63. Cutting
  // first would leave 63.
  expect(found.scopes).toEqual(scopes.slice(1, 65));

  const root = "https://mcp.test/.well-known/oauth-protected-resource";
  const named = { ...about, resource: "https://mcp.test/" };
  // Without a challenge the place with the path `/mcp` is tried first and the root second. The
  // name found there differs from the endpoint in its path but shares its origin, so it is taken.
  expect(await readProtectedResource(endpoint, webOf({ [root]: named }))).toMatchObject({
    resource: "https://mcp.test/",
  });
  // It must not ask for a token that opens somebody else's door.
  const foreign = { ...about, resource: "https://bank.test/" };
  const web = webOf({ [`${root}/mcp`]: foreign, [root]: named });
  // The first description found is used even though its name is foreign: the endpoint stands in
  // for the name, and the root's description is not consulted.
  expect(await readProtectedResource(endpoint, web)).toMatchObject({ resource: endpoint });
  expect(await discoverMcpScopes(endpoint, webOf({}))).toEqual({
    scopes: [],
    message: "Could not discover scopes.",
  });
});

test("reads an authorization server that lets clients register, and no address in the clear", async () => {
  const places = { authorization_endpoint: `${auth}/a`, token_endpoint: `${auth}/t` };
  const whole = { ...places, registration_endpoint: `${auth}/r` };
  const [first, second] = ["oauth-authorization-server", "openid-configuration"].map(
    (name) => `${auth}/.well-known/${name}/x`,
  ) as [string, string];
  const read = (pages: Record<string, object>) =>
    readAuthorizationServer(`${auth}/x/`, webOf(pages));
  // The first document has no registration endpoint, so the second is read. Neither lists grant
  // types, which counts as no support for refreshing.
  expect(await read({ [first]: places, [second]: whole })).toEqual({
    authorizationEndpoint: `${auth}/a`,
    tokenEndpoint: `${auth}/t`,
    registrationEndpoint: `${auth}/r`,
    refreshSupported: false,
  });
  await expect(read({ [first]: places })).rejects.toThrow("Could not discover");
  const clear = { ...whole, token_endpoint: "http://auth.test/t" };
  // Both endpoints are on one host, so the site check passes and the scheme is what fails. That
  // throws at once instead of trying the next document.
  await expect(read({ [first]: clear })).rejects.toThrow("Rejected token endpoint");
});

// The third row only begins like the bank's host; its site is the end of the name. In the last,
// two addresses that share their final numbers are still different machines.
test.each([
  ["https://login.bank.test/a", "https://bank.test/t", true],
  ["https://bank.test/a", "https://thief.test/t", false],
  ["https://bank.test/a", "https://bank.test.thief.test/t", false],
  ["https://10.0.0.1/a", "https://10.9.0.1/t", false],
])("a code of %s goes to %s: %s", async (authorization_endpoint, token_endpoint, isTaken) => {
  const about = { authorization_endpoint, token_endpoint, registration_endpoint: `${auth}/r` };
  const place = `${auth}/.well-known/oauth-authorization-server`;
  const read = readAuthorizationServer(auth, webOf({ [place]: about }));
  if (isTaken) expect(await read).toMatchObject({ tokenEndpoint: token_endpoint });
  else await expect(read).rejects.toThrow("belong to different sites");
});

test("is not held up by an address of nothing but slashes", async () => {
  // The slashes don't end the path, so a pattern that started again at each of them would take
  // some 300,000² / 2 = 45 billion steps.
  const issuer = `${auth}${"/".repeat(300_000)}x`;
  await expect(readAuthorizationServer(issuer, webOf({}))).rejects.toThrow("Could not discover");
});
