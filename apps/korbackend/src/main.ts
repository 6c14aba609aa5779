console.log('[korbackend] Started.');
