/** The kinds of signature that a token can be asked for. */
export enum SignFormat {
  RSASSA_PKCS1_V1_5 = 'RSASSA-PKCS1-v1_5',
  ECDSA = 'ECDSA',
  RSASSA_PSS = 'RSASSA-PSS',
  ML_DSA = 'ML-DSA',
  SLH_DSA = 'SLH-DSA',
  HASH_ML_DSA = 'HASH-ML-DSA',
  HASH_SLH_DSA = 'HASH-SLH-DSA',
}
