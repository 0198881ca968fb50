console.log('Vorn');
