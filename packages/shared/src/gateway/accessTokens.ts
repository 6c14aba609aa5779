/** A stored access token without anything that could open the gateway. */
export interface AccessTokenSummary {
  id: string;
  name: string;
  /** Milliseconds since the epoch. */
  createdAt: number;
}

/** The answer to a creation, the only place where a token's value ever appears. */
export interface CreatedAccessToken extends AccessTokenSummary {
  token: string;
}
